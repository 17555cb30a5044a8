import { messageOf } from '@tesselwick/shared/message-of.ts'
import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure, type ErrorMakers } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { isExpectedNetworkError } from '../../base/expected-network-error.ts'
import { guests } from '../../guests/registry.ts'
import { isExtensionId } from './extension-id.ts'
import type { RunningExtensions } from './start.ts'

const idSchema = z.string().refine(isExtensionId)

/** The procedures by which windows manage the person's browser extensions, under `browserExtensions`. */
export function createExtensionProcedures(running: RunningExtensions) {
  const { asking, desktopApps, extensions, questions } = running
  return {
    live: {
      list: procedure.handler(({ signal }) => {
        running.keepLoaded()
        return distinct(
          liveRead({
            changes: [(onChange) => publisher.subscribe('browser.extensions-changed', onChange)],
            read: () => extensions().listBrowserExtensions(),
            signal,
          }),
        )
      }),
    },
    events: {
      /** Yields the open question, then each new question and each answer. */
      installAsks: procedure.handler(({ signal }) => questions.installAsks(signal)),
    },
    answerInstall: procedure
      .input(z.object({ askId: z.string(), allow: z.boolean() }))
      .handler(({ input }) => questions.answerExtensionInstall(input.askId, input.allow)),
    /** Adds the extension at a Chrome Web Store address. Asks the person first, and returns whether it was added. */
    add: procedure
      .input(z.object({ address: z.string() }))
      .handler(({ errors, input }) => telling(errors, asking().addByAddress(input.address))),
    /** Presses the extension's button for a page. `at` is the point on the screen where its popup opens. */
    press: procedure
      .input(z.object({ id: idSchema, targetId: z.string(), at: z.object({ x: z.number(), y: z.number() }) }))
      .handler(({ context, errors, input: { at, id, targetId } }) => {
        const guest = guests.contentsOf(targetId)
        if (!guest || guest.window.id !== context.webContentsId) return undefined
        return telling(errors, running.press(id, { at, guest }))
      }),
    /** Call when the person returns to a window: they may have just allowed this browser in an extension's desktop app. */
    recheck: procedure.input(z.object({})).handler(() => extensions().recheckExtensionConnections()),
    setEnabled: procedure
      .input(z.object({ id: idSchema, enabled: z.boolean() }))
      .handler(({ errors, input }) => telling(errors, extensions().setBrowserExtensionEnabled(input.id, input.enabled))),
    setPinned: procedure
      .input(z.object({ id: idSchema, pinned: z.boolean() }))
      .handler(({ input }) => extensions().setBrowserExtensionPinned(input.id, input.pinned)),
    remove: procedure
      .input(z.object({ id: idSchema }))
      .handler(({ errors, input }) => telling(errors, extensions().removeBrowserExtension(input.id))),
    acceptUpdate: procedure
      .input(z.object({ id: idSchema, version: z.string() }))
      .handler(({ errors, input }) => telling(errors, extensions().acceptExtensionUpdate(input.id, input.version))),
    openDesktopApp: procedure.input(z.object({ id: idSchema })).handler(({ input }) => desktopApps.openDesktopApp(input.id)),
  }
}

/** Passes an error's message on to the person: it says why an extension can't be added or run. */
async function telling<Answer>(errors: ErrorMakers, answer: Promise<Answer>): Promise<Answer> {
  try {
    return await answer
  } catch (error) {
    throw errors.UNKNOWN({ message: reasonOf(error), cause: error })
  }
}

function reasonOf(error: unknown): string {
  if (isExpectedNetworkError(error)) return 'The Chrome Web Store can’t be reached'
  const reason = messageOf(error)
  return reason.charAt(0).toUpperCase() + reason.slice(1)
}
