import { getWorkspaceConfig, hasWorkspaceConfig } from '../base/workspace-config.ts'
import type { Room } from '../room.ts'
import { broughtCommands } from '../shell/brought-commands.ts'
import { fetchProgram } from '../shell/fetched-programs.ts'
import { giveBackStores } from './node/project/lent-store.ts'
import { releaseInstalls } from './releases/install-release.ts'

/** Python, Node.js and office programs for agents. */
export const runtimesRoom = {
  gives: [
    // Loaded only when needed: the commands are large, and mostly run in the shell's own thread.
    broughtCommands.from(async (shell) => (await import('./commands.ts')).runtimeCommands(shell)),
    fetchProgram.from(async (name, progress) => (await import('./releases/fetch-program.ts')).fetchProgramHere(name, progress)),
  ],
  holds: releaseInstalls,
  opens: ({ runtimeDir }) => void giveBackStores(runtimeDir),
  leaving: () =>
    hasWorkspaceConfig() ? [{ name: 'stores of pnpm', withinMs: 2000, run: () => giveBackStores(getWorkspaceConfig().runtimeDir) }] : [],
} satisfies Room
