import type { Room } from '../room.ts'
import { broughtCommands } from '../shell/brought-commands.ts'

/** Python, Node.js and office programs for agents. */
export const runtimesRoom = {
  // Loaded only when needed: the commands are large, and mostly run in the shell's own thread.
  gives: [broughtCommands.from(async (shell) => (await import('./commands.ts')).runtimeCommands(shell))],
} satisfies Room
