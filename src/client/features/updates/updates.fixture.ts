/*
 * Plays the server side of the updater inside the page, for scenes and browser tests.
 * `serveUpdater` registers handlers that read variables in its closure, and the global `updater`
 * changes those variables from a test. A new status is pushed to the open streams, while an
 * install stays pending until the test answers it. The releases at the end are sample notes that
 * cover the different forms a body can take.
 */
import { os } from '@orpc/server'
import { z } from 'zod'
import type { InstallOutcome, Release, UpdateStatus } from '../../../shared/updates.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'

/** The state of a scene's updater, and the requests to it. Tests change it with `tell` and `answerInstall`. */
type ScriptedUpdater = {
  tell: (status: UpdateStatus) => void
  answerInstall: (outcome: InstallOutcome) => void
  /**
   * Holds "install" and "check" in the order in which they were requested.
   */
  asked: string[]
}

/**
 * `isAway` and `releases` are functions because they are called on each request, so a scene can
 * change its answers while it runs. The other values are fixed from the start.
 */
type Scripted = {
  isAway?: () => boolean
  status?: UpdateStatus
  version?: string
  releases?: () => Release[]
  hasNotes?: boolean
  mediaLocation?: string
  asksForPassword?: boolean
}

/** Call this before importing the components. */
export function serveUpdater({
  asksForPassword = false,
  hasNotes = true,
  isAway = () => false,
  mediaLocation = '',
  releases = () => [],
  version = '2.2.0',
  ...given
}: Scripted) {
  let status: UpdateStatus = given.status ?? { type: 'inactive', notifyUser: false }
  // Requests made before the next answer all wait for this one promise.
  let install = Promise.withResolvers<InstallOutcome>()
  const heard = new Set<() => void>()
  const asked: string[] = []
  const live = <Value>(read: () => Value) =>
    os.handler(async function* () {
      // A queue of values still to be sent, starting with the current one, so a new subscriber
      // doesn't have to wait for a change. Values are read when they change, not when they are
      // sent, so two quick changes both arrive, in order.
      const waiting = [read()]
      let wake = () => {}
      heard.add(() => {
        waiting.push(read())
        wake()
      })
      for (;;) {
        yield* waiting.splice(0)
        // Changes can arrive while earlier values are being sent, so the queue is checked again
        // before sleeping. Nothing can slip in between the check and the setting of `wake`, as
        // both happen without a pause.
        if (!waiting.length) await new Promise<void>((resolve) => (wake = resolve))
      }
    })
  serveInPage({
    auth: { platform: os.handler(() => ({ hasAccounts: false, website: 'https://tesselwick.example' })) },
    preferences: {
      checkForUpdates: os.handler(() => void asked.push('check')),
      quitAndInstall: os.handler(() => {
        asked.push('install')
        return install.promise
      }),
    },
    releases: {
      list: os.errors({ GATEWAY_FETCH_ERROR: {} }).handler(({ errors }) => {
        // A declared error, so the client gets it with its code, as from a real server that can't
        // reach the list.
        if (isAway()) throw errors.GATEWAY_FETCH_ERROR()
        return releases()
      }),
      hasNotes: os.handler(() => hasNotes),
      mediaLocation: os.handler(() => mediaLocation),
      notesFor: os
        .input(z.object({ version: z.string() }))
        .handler(({ input }) => releases().find((release) => release.version === input.version) ?? null),
    },
    updates: { installAsksForPassword: os.handler(() => asksForPassword), live: { status: live(() => status) } },
    utils: { appVersion: os.handler(() => version) },
  })
  const updater: ScriptedUpdater = {
    tell(next) {
      status = next
      // The status is replaced first, because each listener reads it again to fill its queue.
      for (const hear of heard) hear()
    },
    answerInstall(outcome) {
      // Resolve first, then replace: waiting requests hold the old promise and would hang if it
      // were dropped unresolved. An answer given before any request is lost, as the next install
      // waits for the new promise.
      install.resolve(outcome)
      install = Promise.withResolvers()
    },
    asked,
  }
  // Tests reach the updater by this name in the scripts that they evaluate in the page.
  Object.assign(globalThis, { updater })
}

/**
 * Newest first, which `planPage` relies on. The entries differ deliberately: with and without a
 * summary, with a features section or a plain list, and with a picture, a video or no media.
 */
export const RELEASES: Release[] = [
  {
    version: '2.4.0',
    publishedAt: '2026-12-18T09:00:00Z',
    summary: 'Tables sort themselves, and chats find their way back to you.',
    body: `## What’s new
<!-- status: ready -->
- **Tables that sort** Press the head of a column, in a reply or in a file.
  <!-- picture: https://media.example/whats-new/tables.png -->
- **Quiet hours** Nothing rings between the times you choose.
  <!-- poster: https://media.example/whats-new/quiet.png video: https://media.example/whats-new/quiet.mp4 -->

## Better
- Long chats open in half the time.
- A page keeps its zoom.

## Mended
- Pictures from a scanner stand upright.`,
  },
  {
    version: '2.3.1',
    publishedAt: '2026-12-04T09:00:00Z',
    summary: 'Two faults mended.',
    body: '- A link in a PDF opens again.\n- The clock is right after a flight.',
  },
  {
    version: '2.2.0',
    publishedAt: '2026-11-20T09:00:00Z',
    summary: 'Drawings have come to stay.',
    body: `## What’s new
- **Drawings** Sketch beside a chat, and ask about what you drew.
  <!-- picture: https://media.example/whats-new/drawings.png -->
- **Undo for files** Take back what a reply changed, with \`Ctrl+Z\`.

## Better
- Search finds what you meant in **Settings** too.
- \`Ctrl+L\` looks through your chats.`,
  },
  {
    version: '2.1.0',
    publishedAt: '2026-11-02T09:00:00Z',
    body: '## Better\n- Tabs keep their order.\n\n## Mended\n- Printing asks for the paper first.',
  },
  { version: '2.0.0', publishedAt: '2026-10-10T09:00:00Z', summary: 'A new look, and apps that you connect.', body: '- Everything.' },
]
