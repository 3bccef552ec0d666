/*
 * Counts which runs of neighbouring instructions a program executes, to show what fusing them
 * would save. countInstruction keeps the latest simple instructions of a row in the global
 * `counts` and adds one for each run that ends at the newest; writeSequenceCounts turns the runs
 * into text. It reads the instruction words again through the stored addresses, so it has to be
 * called while the code is still in memory.
 */
#include "vm/sequence_counts.h"

#ifdef COUNT_SEQUENCES

#include <bit>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "support/map.h"
#include "support/text.h"
#include "vm/instruction_fusion.h"

namespace rung {
namespace {

#define NAME(name) #name,
constexpr const char* opcodeNames[] = {BYTECODE_OPCODES(NAME)};
#undef NAME

struct Counts {
  Map<std::pair<uint64_t, int>, int64_t> runs;  // by the address of the first word and the length
  const uint64_t* starts[maximumParts] = {};    // of the instructions that ran one behind the other
  int length = 0;
  // Where the next instruction must lie to continue the row. Null behind one that is not simple,
  // so whatever follows starts a new row; a jump that lands elsewhere has the same effect.
  const uint64_t* next = nullptr;
};
Counts counts;

/// Whether the instruction can be a part of a sequence.
bool isSimple(BytecodeOpcode opcode) {
  switch (opcode) {
    case BytecodeOpcode::Nothing:
    case BytecodeOpcode::CopyConstant:
    case BytecodeOpcode::FillConstant:
    case BytecodeOpcode::Switch:
    case BytecodeOpcode::Call:
    case BytecodeOpcode::CallValue:
    case BytecodeOpcode::CallImport:
    case BytecodeOpcode::ReturnNothing:
    case BytecodeOpcode::Trap:
    case BytecodeOpcode::Copy:
    case BytecodeOpcode::MoveMemory:
    case BytecodeOpcode::Fill:
    case BytecodeOpcode::CallChain:
    case BytecodeOpcode::FrameAddress: return false;
    default: return int(opcode) < bytecodeOpcodeCount;
  }
}

/// The sequence as a row of `fusedSequences`.
std::string textOf(const Sequence& sequence) {
  std::string text = "{{";
  for (int i = 0; i < sequence.length(); i++) {
    const auto& [opcode, first, second] = sequence.parts[i];
    text += joinTexts(i == 0 ? "{" : ", {", opcodeNames[int(opcode)]);
    auto source = [](int8_t part) {
      return part == any ? std::string("any") : joinTexts(int(part));
    };
    if (first != any || second != any) text += ", " + source(first);
    if (second != any) text += ", " + source(second);
    text += "}";
  }
  return text + "}},";
}

}  // namespace

void countInstruction(const uint64_t* position) {
  if (position != counts.next || counts.length == maximumParts) {
    // A row that is full goes on without its first instruction.
    bool goesOn = position == counts.next;
    for (int i = 1; goesOn && i < maximumParts; i++) counts.starts[i - 1] = counts.starts[i];
    counts.length = goesOn ? maximumParts - 1 : 0;
  }
  counts.next = isSimple(opcodeOf(*position)) ? position + extraWordCount(*position) + 1 : nullptr;
  if (counts.next == nullptr) return;
  counts.starts[counts.length++] = position;
  // With A and B before it in the row, C counts the runs A B C, B C and C alone, of lengths 3, 2
  // and 1.
  for (int i = 0; i + 1 < counts.length; i++) {
    counts.runs[{std::bit_cast<uint64_t>(counts.starts[i]), counts.length - i}]++;
  }
}

void writeSequenceCounts() {
  const char* path = std::getenv("RUNG_SEQUENCES");
  std::FILE* file = path == nullptr ? nullptr : std::fopen(path, "a");
  if (file == nullptr) return;
  for (const auto& [run, count] : counts.runs) {
    auto [start, length] = run;
    std::string text = textOf(sequenceAt(std::bit_cast<const uint64_t*>(start), length));
    // A run of 3 seen 10 times would save 20 steps, since one step of each three remains. Runs of
    // one give 0.
    std::fprintf(file, "%lld %s\n", (long long)(count * (length - 1)), text.c_str());
  }
  std::fclose(file);
}

}  // namespace rung

#endif
