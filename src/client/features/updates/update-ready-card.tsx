/*
 * Wraps the badge of a downloaded update in a hover card that tells what the update brings. The
 * outer component controls whether the card is open and loads the notes early, and the body reads
 * them from the same query. The body's buttons close the card before they act. Pressing the badge
 * itself also closes the card, and the click is left to the badge's own handler.
 */
import { useQuery } from '@tanstack/react-query'
import { useState, type ReactElement } from 'react'
import { SCREEN_ROUTES } from '../../../shared/screen-routes.ts'
import type { Release } from '../../../shared/updates.ts'
import { Markdown } from '../../common/markdown/markdown.tsx'
import { Prose } from '../../common/markdown/prose.tsx'
import { notesQuery, useHasReleaseNotes, versionLabel } from './release-notes/releases.ts'
import { detailOf, whatsNewOf } from './release-notes/whats-new.ts'
import { Button } from '../../kit/ui/button.tsx'
import { HoverCard, HoverCardContent, HoverCardTrigger } from '../../kit/ui/hover-card.tsx'
import { useInstallAsksForPassword } from './use-install-update.ts'
import { useWindow } from '../../common/tabs/context.ts'

const OPEN_AFTER_MS = 300
const CLOSE_AFTER_MS = 150

type UpdateReadyProps = { version: string; onRestart: () => void }

/** A card with the news of the downloaded update, shown when the pointer rests on its badge. A click on the badge installs the update. */
export function UpdateReadyCard({ children, ...update }: UpdateReadyProps & { children: ReactElement }) {
  // The result isn't used here. Asking for it while the card is closed means that the notes are
  // usually there when the body mounts and runs the same query.
  useQuery(notesQuery(update.version))
  const [isOpen, setOpen] = useState(false)
  // True from a press until the pointer leaves the badge. The pointer still rests on the badge
  // after a click, so without this the card could open again over an update that is being
  // installed.
  const [isPressed, setPressed] = useState(false)
  // Requests to close always pass. Requests to open are refused while the badge counts as pressed.
  return (
    <HoverCard closeDelay={CLOSE_AFTER_MS} onOpenChange={(next) => setOpen(next && !isPressed)} open={isOpen} openDelay={OPEN_AFTER_MS}>
      <HoverCardTrigger
        asChild
        onPointerDown={() => {
          setPressed(true)
          setOpen(false)
        }}
        onPointerLeave={() => setPressed(false)}
      >
        {children}
      </HoverCardTrigger>
      <HoverCardContent align="end" className="w-85 p-0">
        <UpdateReadyCardBody {...update} onDone={() => setOpen(false)} />
      </HoverCardContent>
    </HoverCard>
  )
}

/** `onDone`: the person has pressed one of its buttons. */
function UpdateReadyCardBody({ onDone, onRestart, version }: UpdateReadyProps & { onDone?: () => void }) {
  // Undefined while loading and null for a version that the list doesn't contain. In both cases
  // the heading and the restart button still show, just without notes.
  const { data: release } = useQuery(notesQuery(version))
  const hasNotes = useHasReleaseNotes()
  const asksForPassword = useInstallAsksForPassword()
  const { openScreen } = useWindow()
  // Returns a click handler instead of acting at once. The card closes first, so it is already on
  // its way out when the restart or the new screen begins.
  const closing = (act: () => void) => () => {
    onDone?.()
    act()
  }
  return (
    <>
      <div className="grid max-h-70 gap-3 overflow-y-auto p-4 text-sm">
        <h2 className="text-base font-semibold">{versionLabel(version)} is ready to install</h2>
        {release && <Brief release={release} />}
      </div>
      <div className="flex flex-wrap items-center gap-2 border-t border-border p-3">
        {asksForPassword && <p className="w-full px-1 text-xs text-muted-foreground">Your computer asks for your password first.</p>}
        <Button onClick={closing(onRestart)} size="sm" type="button" variant="brand">
          Restart to update
        </Button>
        {hasNotes && (
          <Button onClick={closing(() => openScreen(SCREEN_ROUTES.releaseNotes))} size="sm" type="button" variant="ghost">
            All release notes
          </Button>
        )}
      </div>
    </>
  )
}

/** A release in a few lines: the names of its features or, if it has none, all of the notes. */
function Brief({ release }: { release: Release }) {
  // Only the titles and lines are used. The location and time affect just `media` and `waiting`,
  // which are dropped here, so placeholders will do.
  const features = whatsNewOf(release, { mediaLocation: '', now: 0 })?.features
  // A release with features shows its summary and their names. One without features shows its
  // summary alone, and the full notes appear only if there is no summary either.
  return (
    <>
      {release.summary && <p className="text-pretty text-soft-foreground">{release.summary}</p>}
      {features ? (
        <ul className="grid gap-2">
          {features.map(({ line, title }) => (
            <li key={title}>
              <span className="font-medium">{title}</span> <span className="text-muted-foreground">{line}</span>
            </li>
          ))}
        </ul>
      ) : (
        !release.summary && (
          <Prose headings="card" size="xs">
            <Markdown hideImages markdown={detailOf(release)} />
          </Prose>
        )
      )}
    </>
  )
}
