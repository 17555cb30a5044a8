/*
 * Renders rows whose buttons and switch act on the running app through shared atoms and modal
 * openers, not on samples inside the page. Fixed states go through StateRow, which looks up its
 * label in appStates by id and falls back to the id itself. Notices arrive from a live query at
 * run time, so they use the plain Row with their own title and no DebugState around it.
 */
import { useQuery } from '@tanstack/react-query'
import { useAtom, useSetAtom } from 'jotai'
import type { ReactNode } from 'react'
import type { ListedNotice } from '../../../../../main/notices/notice.ts'
import { crashWindowAtom } from '../../../common/base/developer-strip.ts'
import { forceWindowControlsAtom } from '../../../common/base/force-window-controls.ts'
import { openLogin } from '../../../common/modals/login-modal.ts'
import { openGeneralSettings } from '../../../common/modals/settings-modal.ts'
import { shortcutGuideModalAtom } from '../../../common/modals/shortcut-guide-modal.ts'
import { Switch } from '../../../kit/ui/switch.tsx'
import { showNoticeToast } from '../../../features/notices/loud-notices.tsx'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { DebugPageScroller, DebugState } from '../debug-state.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { appStates } from './app-states.ts'

/**
 * One shared array stands in while the query has no data, so the fallback keeps the same identity
 * on every render.
 */
const NONE: ListedNotice[] = []

/** Switches the whole app to states that are otherwise hard to reach. */
export function AppStatesScreen() {
  const { data: notices = NONE } = useQuery(liveOptions(rpcClient.notices.live.list)())
  // A setter alone does not subscribe to the atom, so this screen does not render again when the
  // value changes.
  const crashWindow = useSetAtom(crashWindowAtom)
  const openShortcutGuide = useSetAtom(shortcutGuideModalAtom)
  // The switch is controlled by the atom: it shows the stored value and writes the new one back,
  // so it agrees with other code that sets the same atom.
  const [hasControls, forceControls] = useAtom(forceWindowControlsAtom)
  // Only 'info' is left out, so a severity added later counts as loud by default. Of three notices
  // with one 'info', two get a row.
  const loud = notices.filter(({ severity }) => severity !== 'info')
  // With no loud notices, the last section shrinks to its heading and the line below it explains
  // why. The grid gap of 7 and the margin of -5 leave 2 units, the same distance that a section
  // keeps under its heading.
  return (
    <DebugPageScroller>
      <div className="mx-auto grid max-w-2xl gap-7 px-9 py-7 text-sm">
        <StateSection title="The window">
          <StateRow description="What stands in place of a window that could not be drawn. Reload brings it back." id="crash-window">
            <StateButton label="Crash" onClick={() => crashWindow(true)} />
          </StateRow>
          <StateRow description="Keeps their room in the bar where the system draws them elsewhere." id="window-controls">
            <Switch aria-label="Window controls" checked={hasControls} onCheckedChange={forceControls} />
          </StateRow>
        </StateSection>
        <StateSection title="What opens over it">
          <StateRow id="log-in">
            <StateButton label="Open" onClick={() => openLogin()} />
          </StateRow>
          <StateRow id="settings">
            <StateButton label="Open" onClick={openGeneralSettings} />
          </StateRow>
          <StateRow id="shortcut-guide">
            <StateButton label="Open" onClick={() => openShortcutGuide({ isOpen: true })} />
          </StateRow>
        </StateSection>
        <StateSection title="Loud notices">
          {loud.map((notice) => (
            <Row key={notice.id} label={notice.title}>
              <StateButton label="Show" onClick={() => showNoticeToast(notice, () => {})} />
            </Row>
          ))}
        </StateSection>
        {!loud.length && <p className="-mt-5 text-muted-foreground">There are none at the moment.</p>}
      </div>
    </DebugPageScroller>
  )
}

/**
 * An empty list renders no child nodes, so empty:hidden removes the card and its border while the
 * heading stays.
 */
const StateSection = ({ children, title }: { children: ReactNode; title: string }) => (
  <section className="grid gap-2">
    <h2 className="font-semibold">{title}</h2>
    <div className="divide-y divide-border overflow-hidden rounded-xl bg-card inset-ring inset-ring-border empty:hidden">{children}</div>
  </section>
)

type RowProps = { children: ReactNode; description?: string; label: string }

/**
 * The text column may shrink below its content width because of min-w-0, so long descriptions wrap
 * instead of pushing the control out of the row.
 */
const Row = ({ children, description, label }: RowProps) => (
  <div className="flex min-h-12 items-center gap-4 px-4 py-2">
    <div className="min-w-0 flex-1">
      <p>{label}</p>
      {description && <p className="text-xs text-pretty text-muted-foreground">{description}</p>}
    </div>
    {children}
  </div>
)

/** A row with its own address. */
const StateRow = ({ children, description, id }: { children: ReactNode; description?: string; id: string }) => (
  <DebugState className="rounded-none -outline-offset-2" id={id}>
    <Row description={description} label={appStates.find((state) => state.id === id)?.label ?? id}>
      {children}
    </Row>
  </DebugState>
)

/**
 * The explicit button type keeps a click from submitting a form, should a row ever stand inside
 * one.
 */
const StateButton = ({ label, onClick }: { label: string; onClick: () => void }) => (
  <Button onClick={onClick} size="sm" type="button" variant="outline">
    {label}
  </Button>
)
