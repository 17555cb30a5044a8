import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import { appCommands as commands } from '../menus/app-commands.ts'
import { getMenus } from '../menus/menus.ts'
import { getAppWindows } from '../windows/current-windows.ts'

export const appCommands = {
  events: {
    /** What the app tells all windows at once. */
    command: procedure.handler(({ signal }) => commands.subscribe('command', signal ?? new AbortController().signal)),
  },
  /** Asks what a quit asks, and then ends the app. */
  quit: procedure.handler(({ context }) => getMenus().run('quit', getAppWindows().windowOf(context.webContentsId))),
  openDeveloperTools: procedure.handler(({ context }) => getAppWindows().windowOf(context.webContentsId)?.openDeveloperTools()),
  /** Opens the app's menu in the asking window, with its corner at this place of the page. */
  showMenu: procedure.input(z.object({ x: z.number(), y: z.number() })).handler(({ context, input }) => {
    const window = getAppWindows().windowOf(context.webContentsId)
    // Answered at once: the menu stays open for as long as the person likes.
    if (window) void getMenus().openApplicationMenu(window, input)
  }),
  /** What the app's menu can do now, for a search. */
  list: procedure.handler(() => getMenus().commands()),
  run: procedure.input(z.object({ id: z.string() })).handler(async ({ context, input }) => {
    const window = getAppWindows().windowOf(context.webContentsId)
    if (window) await getMenus().runCommand(input.id, window)
  }),
}
