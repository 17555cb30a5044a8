import path from 'node:path'
import { eventIterator } from '@orpc/server'
import type { System } from '@tesselwick/desktop/types/system.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure, type ErrorMakers } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { isDeveloperModeOn } from '../../diagnostics/captures/captures-host.ts'
import { listExceptionEvents, onExceptionEventsChange } from '../../diagnostics/exceptions/exception-store.ts'
import { pathForOthers } from '../../file-versions/for-others.ts'
import { saveForPerson } from '../../permissions/places/persons-place.ts'
import { getDesktop } from '../desktop.ts'
import { getMenus } from '../menus/menus.ts'
import { getAppWindows } from '../windows/current-windows.ts'
import { saveMedia } from '../windows/page/save-media.ts'
import { APP_VERSION } from '../launch/build.ts'
import { openExternal } from '../windows/page/open-external.ts'
import { startsProgram } from '../windows/page/starts-program.ts'

const WindowStateSchema = z.object({ fullScreen: z.boolean(), maximized: z.boolean() })
const MenuItemSchema = z.union([z.object({ id: z.string(), label: z.string() }), z.object({ separator: z.literal(true) })])

function systemFor(errors: ErrorMakers): System {
  const { system } = getDesktop().capabilities
  if (!system) throw errors.UNKNOWN({ message: 'This isn’t available on this computer.', cause: undefined })
  return system
}

/** Does something through the operating system. If that fails, passes on the system's own message. */
async function withSystem<Value>(errors: ErrorMakers, work: (system: System) => Promise<Result<Value>>): Promise<Value> {
  const result = await work(systemFor(errors))
  if (!result.ok) throw errors.UNKNOWN({ message: result.error.message, cause: result.error })
  return result.value
}

/** What another program opens in place of a file. */
const toOpen = (errors: ErrorMakers, file: string): Promise<string> =>
  pathForOthers(file, { isReadOnly: true }).catch((cause: Error) => {
    throw errors.FILE_SYSTEM_ERROR({ message: cause.message, cause })
  })

export const utils = {
  appVersion: procedure.handler(() => APP_VERSION),
  /** The display protocol of a Linux session, "x11" or "wayland", or null. */
  displayProtocol: procedure.output(z.string().nullable()).handler(() => {
    if (process.platform !== 'linux') return null
    return process.env.WAYLAND_DISPLAY ? 'wayland' : process.env.DISPLAY ? 'x11' : null
  }),
  events: {
    windowFocusChanged: procedure.handler(async function* ({ signal = new AbortController().signal }) {
      let changes = 0
      for await (const _ of publisher.subscribe('window.focus-changed', signal)) yield { changes: ++changes }
    }),
  },
  live: {
    /** The problems that occurred on this computer, the latest last. Always empty outside developer mode. */
    exceptions: procedure.handler(async function* ({ signal }) {
      yield* distinct(
        liveRead({
          changes: [onExceptionEventsChange, (onChange) => publisher.subscribe('preferences.updated', onChange)],
          read: () => (isDeveloperModeOn() ? listExceptionEvents() : []),
          signal,
        }),
      )
    }),
    windowState: procedure.output(eventIterator(WindowStateSchema)).handler(async function* ({ context, signal, errors }) {
      const window = getDesktop()
        .windows.list()
        .find(({ id }) => id === context.webContentsId)
      if (!window) throw errors.NOT_FOUND({ message: 'The window is closed' })
      yield* distinct(
        liveRead({
          changes: [(onChange) => window.on('moved', onChange)],
          read: async () => {
            const state = await window.state()
            return { fullScreen: state === 'fullscreen', maximized: state === 'maximized' }
          },
          signal,
        }),
      )
    }),
  },
  /** Rejects if the address wasn't opened, because it isn't allowed or the system failed. */
  openExternalLink: procedure.input(z.object({ url: z.string() })).handler(async ({ errors, input }) => {
    if (!(await openExternal(input.url)))
      throw errors.INVALID_INPUT({ message: 'This address can’t be opened outside the app.', cause: undefined })
  }),
  openFileWith: procedure.input(z.object({ appPath: z.string(), filePath: z.string() })).handler(async ({ errors, input }) => {
    const file = await toOpen(errors, input.filePath)
    await withSystem(errors, (system) => system.openPath(file, { app: input.appPath }))
  }),
  openFolder: procedure
    .input(z.object({ folderPath: z.string() }))
    .handler(({ errors, input }) => withSystem(errors, (system) => system.openPath(input.folderPath))),
  /** The paths to copy files from. Unlike a kept version itself, its copy has the file's own name. */
  pathsForOthers: procedure
    .input(z.object({ paths: z.array(z.string()) }))
    .handler(async ({ input }) => ({ paths: await Promise.all(input.paths.map((file) => pathForOthers(file))) })),
  /**
   * Opens a file with the system's usual program. A file that would itself run is only shown in its folder, because its name may come from
   * an agent or from something that the agent read.
   */
  openPath: procedure.input(z.object({ filepath: z.string() })).handler(async ({ errors, input: { filepath } }) => {
    const file = await toOpen(errors, filepath)
    const isProgram = await startsProgram(file)
    await withSystem(errors, (system) => (isProgram ? system.reveal(file) : system.openPath(file)))
    return { isProgram }
  }),
  /** The page sends the media itself, or its address if the page can't read it. */
  saveMedia: procedure
    .input(z.object({ fileName: z.string(), media: z.union([z.instanceof(Blob), z.string()]) }))
    .handler(({ errors, input }) => saveMedia(input, { system: systemFor(errors) })),
  saveTextFile: procedure.input(z.object({ fileName: z.string(), text: z.string() })).handler(async ({ errors, input }) => {
    // The page only suggests a name, so use just its last part.
    const file = await withSystem(errors, (system) => system.chooseSavePath({ fileName: path.basename(input.fileName) }))
    if (!file) return { status: 'cancelled' as const }
    await saveForPerson(file, input.text)
    return { status: 'saved' as const, path: file }
  }),
  /** The calling window draws the menu, because the system offers none for pages. Without an id, the menu was dismissed. */
  showContextMenu: procedure.input(z.object({ items: z.array(MenuItemSchema) })).handler(async ({ context, input }) => {
    const window = getAppWindows().windowOf(context.webContentsId)
    const rows = input.items.map((item) => ('separator' in item ? ({ type: 'separator' } as const) : ({ type: 'row', ...item } as const)))
    const picked = window && (await getAppWindows().pages.ask(window, { type: 'showMenu', rows }))
    return typeof picked === 'string' ? { id: picked } : {}
  }),
  showFileInFolder: procedure
    .input(z.object({ filepath: z.string() }))
    .handler(({ errors, input }) => withSystem(errors, (system) => system.reveal(input.filepath))),
  /** Returns null if the person cancels. */
  showFolderPicker: procedure
    .input(z.object({ buttonLabel: z.string().optional(), message: z.string().optional(), startingAt: z.string().optional() }))
    .handler(async ({ errors, input: { message, ...options } }) => {
      const chosen = await withSystem(errors, (system) => system.chooseFolder({ ...options, title: message }))
      return chosen === undefined ? null : { path: chosen }
    }),
  syncZoom: procedure.input(z.object({ zoom: z.number() })).handler(({ input }) => getMenus().setZoom(input.zoom)),
}
