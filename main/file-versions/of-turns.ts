import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TurnHook } from '../agent/contracts.ts'
import type { KeepOriginal } from '../shell/file-system/original-keeping-fs.ts'
import { noteOriginals, tellCutOffTurn, tellEndedTurn } from './cut-off-turns.ts'
import { beginTurnFileVersions, keepOriginal, noteWhatIsLeft } from './originals.ts'
import { keepTurnFileVersions } from './turn-versions.ts'
import { keptOf, versionRecords, type VersionRecord } from './version-records.ts'

/** Keeps what a turn's files held before it, and how it leaves those that it hands over. */
export const fileVersionsOfTurns: TurnHook = {
  async begins(turn) {
    const { chatId, sessionId } = turn
    await tellCutOffTurn(sessionId)
    // The records are read with the first file that is written; most turns write none.
    let records: Promise<VersionRecord[]> | undefined
    beginTurnFileVersions(turn, {
      knownOf: async (file, folder) => keptOf(await (records ??= versionRecords(chatId)), file, folder),
      note: (entries) => noteOriginals(turn, entries),
    })
  },
  callsEnd: ({ sessionId }) => noteWhatIsLeft(sessionId),
  ends: (turn) => tellEndedTurn(turn.sessionId, () => keepTurnFileVersions(turn)),
}

/** For the shell and the file tools: what they are about to write over. */
export const keepOriginalOf =
  ({ chatId, sessionId }: { chatId: ChatId; sessionId: SessionId }): KeepOriginal =>
  (bytes, hostPath, mode) =>
    keepOriginal({ bytes, chatId, hostPath, mode, sessionId })
