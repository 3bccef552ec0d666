/*
 * Writes what a call of a function may do as decimal numbers with single spaces between them, and
 * reads such a text back. Writer and reader rely on one order of fields and have to change
 * together. The text does not name the number of parameters: the reader takes it from the summary,
 * whose two lists of stored masks must have their size before.
 */
#include <charconv>

#include "ir/flow_summaries.h"

namespace rung {

Text flowSummaryKey(const FlowState& state, Id<IrFunction> function) {
  const IrFunction& row = state.program.functions[function];
  return row.displayName.empty() ? row.name : row.displayName;
}

bool parseFlowSummary(FlowState& state, Id<IrFunction> function, std::string_view text) {
  // All numbers are read before the summary is touched, so a text that fails leaves it as it was.
  // An empty text, a doubled space or a space at the end fails, since a number has to follow.
  std::vector<int64_t> fields;
  const char* at = text.data();
  const char* end = at + text.size();
  while (true) {
    int64_t field = 0;
    auto [rest, error] = std::from_chars(at, end, field);
    if (error != std::errc{}) return false;
    fields.push_back(field);
    if (rest == end) break;
    if (*rest != ' ') return false;
    at = rest + 1;
  }
  FlowSummary& summary = state.summaries[function];
  size_t parameters = summary.storedIntoParameter.size();
  // Seven fixed fields, then two masks for each parameter: 2 parameters need 11 fields.
  if (fields.size() != 7 + 2 * parameters) return false;
  summary.modified = OriginMask(fields[0]);
  // The text holds no types, so any type has to count as changed and made.
  summary.modifiedTypes = summary.madeTypes = {anyType};
  summary.structureChanged = OriginMask(fields[1]);
  summary.escaped = OriginMask(fields[2]);
  summary.resultIdentity = OriginMask(fields[3]);
  summary.resultReach = OriginMask(fields[4]);
  // Flags of 5 mean an event and unmarked foreign code, but no task.
  summary.emitsEvent = (fields[5] & 1) != 0;
  summary.startsTask = (fields[5] & 2) != 0;
  summary.callsUnmarkedExternal = (fields[5] & 4) != 0;
  summary.callsExternal = (fields[5] & 8) != 0;
  summary.lent = OriginMask(fields[6]);
  for (size_t i = 0; i < parameters; i++) {
    summary.storedIntoParameter[i] = OriginMask(fields[7 + i]);
    summary.storedIntoParts[i] = OriginMask(fields[7 + parameters + i]);
  }
  return true;
}

void storeFlowSummaries(FlowState& state) {
  for (Id<IrFunction> id : state.program.functions.ids()) {
    const FlowSummary& summary = state.summaries[id];
    // The format has no field for isOpaque, so such a function gets no text.
    if (state.program.functions[id].blocks.empty() || summary.isOpaque) continue;
    int flags = summary.emitsEvent + 2 * summary.startsTask + 4 * summary.callsUnmarkedExternal +
                8 * summary.callsExternal;
    std::string text =
        joinTexts(summary.modified, ' ', summary.structureChanged, ' ', summary.escaped, ' ',
                  summary.resultIdentity, ' ', summary.resultReach, ' ', flags, ' ', summary.lent);
    for (OriginMask stored : summary.storedIntoParameter) appendText(text, joinTexts(' ', stored));
    for (OriginMask stored : summary.storedIntoParts) appendText(text, joinTexts(' ', stored));
    Text key = flowSummaryKey(state, id);
    state.context.records.flowSummaryTexts[key] = std::move(text);
    state.context.records.flowSummaryModules[key] = state.program.functions[id].module.index;
  }
}

}  // namespace rung
