import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import { appCommands as commands } from '../menus/app-commands.ts'
import { getMenus } from '../menus/menus.ts'
import { getAppWindows } from '../windows/current-windows.ts'

export const appCommands = {
  events: {
    /** Commands that the app sends to all windows. */
    command: procedure.handler(({ signal }) => commands.subscribe('command', signal ?? new AbortController().signal)),
  },
  /** Ends the app, after asking whatever a quit has to ask. */
  quit: procedure.handler(({ context }) => getMenus().run('quit', getAppWindows().windowOf(context.webContentsId))),
  openDeveloperTools: procedure.handler(({ context }) => getAppWindows().windowOf(context.webContentsId)?.openDeveloperTools()),
  /** Opens the app's menu in the calling window, with its corner at the given position. */
  showMenu: procedure.input(z.object({ x: z.number(), y: z.number() })).handler(({ context, input }) => {
    const window = getAppWindows().windowOf(context.webContentsId)
    // Don't wait for the menu, because it may stay open for long.
    if (window) void getMenus().openApplicationMenu(window, input)
  }),
  /** The commands that the app's menu currently offers, for a search. */
  list: procedure.handler(() => getMenus().commands()),
  run: procedure.input(z.object({ id: z.string() })).handler(async ({ context, input }) => {
    const window = getAppWindows().windowOf(context.webContentsId)
    if (window) await getMenus().runCommand(input.id, window)
  }),
}
