#pragma once

#include "ir/analysis_state.h"
#include "support/side_column.h"

namespace rung {

struct NodeMarks {
  bool isLoan = false;         // its result was a reference of its own and is only lent now
  bool isMove = false;         // the copy leaves its source without a reference
  bool clearsSource = false;   // of such a copy: releases of the source come later
  bool isPaired = false;       // releases a reference that the function has added to an object
  bool returnsRecord = false;  // puts a record back where it came from, with the same references
  int32_t aliasMark = 0;       // of the last candidate whose aliases the node reads or writes
};

/// A parameter of a function.
using ParameterPlace = std::pair<Id<IrFunction>, Id<IrLocal>>;

struct LocalMarks {
  bool isEscaped = false;   // others may write it through its address
  bool isLent = false;      // has held the result of a loan
  int32_t aliasMark = 0;    // of the last candidate that the local was an alias of
  int32_t derivedMark = 0;  // of the last candidate from which the value came
};

/// What the passes over reference counts know beside the analyses of the program.
struct ReferenceState : AnalysisState {
  using AnalysisState::AnalysisState;

  // About the program.
  /// Neither the function nor what it calls takes a reference away that was there before.
  SideColumn<IrFunction, bool> isReleaseFree{};
  Map<Id<Type>, bool> plainReleases{};  // see `hasPlainRelease`
  Set<Id<Type>> weakTargets{};          // types of objects that weak references are made to
  bool usesWeakReferences = false;
  Set<AbstractLocation> growingFields{};  // their texts are appended to
  Set<ParameterPlace> textReaders{};        // they take texts or lists of bytes that are only read
  SideColumn<IrNode, NodeMarks> nodeMarks{};

  // About the current function.
  std::vector<std::vector<int32_t>> successors{};  // by block
  std::vector<std::vector<int32_t>> predecessors{};
  std::vector<LocalMarks> localMarks{};
  int32_t lastMark = 0;

  // What the code that runs while a candidate holds its reference may change.
  Set<Id<IrLocal>> writtenLocals{};
  Set<Id<IrLocal>> givenUpLocals{};  // their references go somewhere else
  LocationBits changedLocations{};
  bool changesAnything = false;
  bool leavesProgram = false;  // outside code runs, which writes to what it was given
};

}  // namespace rung
