import { endingPrograms } from '../permissions/following/follow-moves.ts'
import type { Room } from '../room.ts'
import { broughtCommands } from './brought-commands.ts'
import { journalGoes } from './changes/journal.ts'
import { forgetSessions } from './changes/forget-originals.ts'
import { fetchProgram } from './fetched-programs.ts'
import { backgroundProcesses } from './procedures.ts'
import { endingWhatLosesFolders } from './processes/closed-folders.ts'
import { noteAgentsInstructions } from './file-system/standing-instructions.ts'
import { noteRunningCommands, readCommandsEndedByQuit } from './processes/background/ended-by-quit.ts'
import { programsLeftRunning } from './processes/left/left-of-session.ts'
import { endOwnPrograms, endProgramsOfKilledRuns } from './processes/left/end-left-programs.ts'
import { setBashWorkerFactory } from './worker/remote-bash.ts'
import { startBashWorker } from './worker/start-worker.ts'

let stopNoting = () => {}

export const shellRoom = {
  needs: [broughtCommands, fetchProgram, journalGoes, noteAgentsInstructions],
  gives: [endingPrograms.from(endingWhatLosesFolders)],
  procedures: { workspace: { chats: { backgroundProcesses } } },
  holds: programsLeftRunning,
  removedWithChat: [({ sessions }) => forgetSessions(sessions)],
  async starts({ userDataDir }) {
    await readCommandsEndedByQuit(userDataDir)
    stopNoting = noteRunningCommands(userDataDir)
    await endProgramsOfKilledRuns(userDataDir)
  },
  opens: () => setBashWorkerFactory(startBashWorker),
  leaving: ({ userDataDir }) => [
    { name: 'running commands', withinMs: 500, run: () => stopNoting() },
    { name: 'programs', withinMs: 5000, run: () => endOwnPrograms(userDataDir) },
  ],
} satisfies Room
