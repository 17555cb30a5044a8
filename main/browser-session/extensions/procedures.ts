import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { isExtensionId } from './extension-id.ts'
import type { RunningExtensions } from './start.ts'

const idSchema = z.string().refine(isExtensionId)

/** What windows ask of the person's browser extensions, below `browserExtensions`. */
export function createExtensionProcedures({ desktopApps, extensions, keepLoaded }: RunningExtensions) {
  return {
    live: {
      list: procedure.handler(({ signal }) => {
        keepLoaded()
        return distinct(
          liveRead({
            changes: [(onChange) => publisher.subscribe('browser.extensions-changed', onChange)],
            read: () => extensions().listBrowserExtensions(),
            signal,
          }),
        )
      }),
    },
    /** The person came back to a window: perhaps from allowing this browser in an extension's desktop app. */
    recheck: procedure.input(z.object({})).handler(() => extensions().recheckExtensionConnections()),
    setEnabled: procedure
      .input(z.object({ id: idSchema, enabled: z.boolean() }))
      .handler(({ input }) => extensions().setBrowserExtensionEnabled(input.id, input.enabled)),
    setPinned: procedure
      .input(z.object({ id: idSchema, pinned: z.boolean() }))
      .handler(({ input }) => extensions().setBrowserExtensionPinned(input.id, input.pinned)),
    remove: procedure.input(z.object({ id: idSchema })).handler(({ input }) => extensions().removeBrowserExtension(input.id)),
    acceptUpdate: procedure
      .input(z.object({ id: idSchema, version: z.string() }))
      .handler(({ input }) => extensions().acceptExtensionUpdate(input.id, input.version)),
    openDesktopApp: procedure.input(z.object({ id: idSchema })).handler(({ input }) => desktopApps.openDesktopApp(input.id)),
  }
}
