/*
 * Sets up a page without a server and offers two scenes: a scripted chat with its notes, and a
 * grid of bare stacks in fixed heights. The RPC handlers and the global `api` are put in place
 * first, and only then are the app's modules loaded. Tests find the stacks by their `data-key` and
 * switch the notes through `window`.
 */
import { os } from '@orpc/server'
import type { DeveloperNote } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import { serveInPage } from '../../../../common/base/rpc/scripted-rpc.fixture.ts'

const nothing = os.handler(() => null)
serveInPage({ files: { pageFoundation: nothing } })
Object.assign(globalThis, { api: { platform: 'linux', homeDir: '/home/maren', onLeaving: () => () => {} } })

/**
 * These are dynamic imports because static ones are hoisted and would run before the two
 * statements above.
 */
const { getDefaultStore } = await import('jotai')
const { chatNotesAtom } = await import('../../../../common/base/developer-strip.ts')
const { devNotes } = await import('../../../../screens/debug/-scenarios/dev-notes.ts')
const { playScenario } = await import('../../../../screens/debug/-scenarios/scenarios.ts')
const { Viewer } = await import('../../../../screens/debug/-transcript/viewer.tsx')
const { TooltipProvider } = await import('../../../../kit/ui/tooltip.tsx')
const { LAYER_STYLE } = await import('./layer-style.ts')
const { StackLines } = await import('./lines.tsx')

declare global {
  interface Window {
    showNotes: (isOn: boolean) => void
  }
}
// Writes to jotai's default store, so it reaches components that aren't under a store provider of
// their own.
window.showNotes = (isOn) => getDefaultStore().set(chatNotesAtom, isOn)

const scenario = playScenario(devNotes)

/** A chat with notes in every place, like on its debug page. */
export const BesideAChat = () => (
  <TooltipProvider>
    <div className="h-screen bg-background text-foreground">
      <Viewer scenario={scenario} />
    </div>
  </TooltipProvider>
)

const note = (at: number, isError: boolean): DeveloperNote => ({
  id: `${at}`,
  label: isError ? 'error' : `${at}`,
  mark: 'note',
  row: 'row',
  rowKind: 'text',
  rowLabel: 'Row',
  side: 'left',
  ...(isError && { isError }),
})

/** Stacks with space for some lines, such as "5 notes, room 3". One of them contains a failure. */
export const Rooms = () => (
  <>
    <style>{LAYER_STYLE}</style>
    {[false, true].flatMap((hasError) =>
      [2, 4, 5, 7].flatMap((count) =>
        [1, 2, 3, 4, 9].map((room) => {
          // The failure is the second note, so a stack that shows it first has sorted it there.
          const notes = Array.from({ length: count }, (_, at) => note(at + 1, hasError && at === 1))
          const key = `${count} notes, room ${room}${hasError ? ', error' : ''}`
          // Each line is 18 pixels high. The 5 extra pixels are less than a line, so room 3 is 59
          // pixels and fits three lines, not four.
          return (
            <div data-dn="stack" data-has-room="" data-key={key} key={key} style={{ position: 'relative', height: room * 18 + 5 }}>
              <StackLines cardKey={undefined} stack={{ key, notes, row: 'row', rowKind: 'text', side: 'left' }} />
            </div>
          )
        }),
      ),
    )}
  </>
)
