import type { Room } from '../room.ts'
import { broughtCommands } from '../shell/brought-commands.ts'
import { fetchProgram } from '../shell/fetched-programs.ts'
import { releaseInstalls } from './releases/install-release.ts'

/** Python, Node.js and office programs for agents. */
export const runtimesRoom = {
  gives: [
    // Loaded only when needed: the commands are large, and mostly run in the shell's own thread.
    broughtCommands.from(async (shell) => (await import('./commands.ts')).runtimeCommands(shell)),
    fetchProgram.from(async (name, progress) => (await import('./releases/fetch-program.ts')).fetchProgramHere(name, progress)),
  ],
  holds: releaseInstalls,
} satisfies Room
