import { eventIterator } from '@orpc/server'
import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { getDesktop } from '../desktop.ts'

const WindowStateSchema = z.object({ fullScreen: z.boolean(), maximized: z.boolean() })

export const utils = {
  /** The session's display protocol on Linux, such as "x11"; null where there is none. */
  displayProtocol: procedure.output(z.string().nullable()).handler(() => {
    if (process.platform !== 'linux') return null
    return process.env.WAYLAND_DISPLAY ? 'wayland' : process.env.DISPLAY ? 'x11' : null
  }),
  live: {
    /** The asking window's state. */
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
}
