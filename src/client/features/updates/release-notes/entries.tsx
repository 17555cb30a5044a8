/*
 * Renders release notes in their different forms: in full, folded, for a downloaded update, while
 * loading and after a failure. The full and folded forms and the update card pass a release on to
 * the same notes component and differ in what they put around it. The folded list renders nothing
 * when it is empty, and uses the version as key, so a version may occur once per list. Data and
 * retrying come from the caller; only the update card uses hooks, for the restart.
 */
import { ChevronRight } from 'lucide-react'
import type { Release, UpdateStatus } from '../../../../shared/updates.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../../../kit/ui/collapsible.tsx'
import { Delayed } from '../../../kit/ui/delayed.tsx'
import { Skeleton } from '../../../kit/ui/skeleton.tsx'
import { useInstallAsksForPassword, useRestartToUpdate } from '../use-install-update.ts'
import { Notes } from './notes.tsx'
import { releaseDate, versionLabel } from './releases.ts'

/** If there is enough space, the version is beside its notes and stays in view while they scroll. */
const ENTRY = 'grid gap-x-8 gap-y-3 @2xl:grid-cols-[9rem_minmax(0,1fr)]'

/** A release with all of its notes. `yours` marks the running version. */
export const Entry = ({ release, yours = false }: { release: Release; yours?: boolean }) => (
  <article className={`${ENTRY} border-border py-7 not-first:border-t first:pt-0`}>
    <header className="top-6 self-start @2xl:sticky">
      <h2 className="text-base font-semibold">{versionLabel(release.version)}</h2>
      <p className="text-xs text-muted-foreground">
        {releaseDate(release.publishedAt)}
        {yours && ' · Your version'}
      </p>
    </header>
    <Notes release={release} />
  </article>
)

/** Releases whose notes are collapsed at first. */
export const FoldedEntries = ({ label, releases }: { label: string; releases: readonly Release[] }) =>
  releases.length > 0 && (
    <section aria-label={label}>
      <h2 className="pb-2 text-sm font-semibold">{label}</h2>
      <div className="divide-y divide-border border-y border-border">
        {releases.map((release) => (
          <Collapsible key={release.version}>
            <CollapsibleTrigger className="group flex min-h-11 w-full items-center gap-2 py-2 text-left -outline-offset-3 hover:bg-accent">
              <ChevronRight
                className="shrink-0 text-muted-foreground transition-transform duration-(--time-quick) group-aria-expanded:rotate-90"
                size={16}
              />
              <span className="shrink-0 font-medium">{versionLabel(release.version)}</span>
              <span className="min-w-0 flex-1 truncate text-xs text-muted-foreground">{release.summary}</span>
              <span className="shrink-0 pr-2 text-xs text-muted-foreground">{releaseDate(release.publishedAt)}</span>
            </CollapsibleTrigger>
            <CollapsibleContent className="px-6 pt-2 pb-6">
              <Notes release={release} />
            </CollapsibleContent>
          </Collapsible>
        ))}
      </div>
    </section>
  )

/**
 * `version` is separate from `release`, because an update can be ready before its notes are known,
 * or without any.
 */
type ReadyToInstallProps = { version: string; release?: Release; status: UpdateStatus['type'] }

/** The downloaded update: what is new in it, and a button to install it. */
export function ReadyToInstall({ release, status, version }: ReadyToInstallProps) {
  // Takes the status type as well, like the control in Settings, so both start the install through
  // the same hook.
  const { restart, restarting } = useRestartToUpdate(status)
  const asksForPassword = useInstallAsksForPassword()
  // True from either side: the restart begun by this card, or an 'installing' status that may have
  // been started elsewhere.
  const isRestarting = restarting || status === 'installing'
  // Without a release the card still has its header and button, so missing notes don't stop the
  // install. The button is disabled during a restart, which prevents a second one.
  return (
    <section className="grid gap-4 rounded-2xl bg-card p-4 shadow-sm">
      <header className="flex flex-wrap items-center justify-between gap-3">
        <div>
          <h2 className="text-base font-semibold">{versionLabel(version)} is ready to install</h2>
          {asksForPassword && <p className="text-xs text-muted-foreground">Your computer asks for your password first.</p>}
        </div>
        <Button disabled={isRestarting} onClick={() => void restart()} size="sm" type="button" variant="brand">
          {isRestarting ? 'Restarting…' : 'Restart to update'}
        </Button>
      </header>
      {release && <Notes release={release} withFeatures={false} />}
    </section>
  )
}

/**
 * Uses the same grid and padding as a full entry, so the columns stay in place when the notes
 * replace the placeholders. The blocks themselves say nothing to a screen reader, which is why the
 * wrapper has a label and a status role. The two keys can be plain numbers, since the list is
 * fixed.
 */
export const LoadingEntries = () => (
  <Delayed>
    <div aria-label="Loading the release notes" role="status">
      {[0, 1].map((entry) => (
        <div className={`${ENTRY} py-7 first:pt-0`} key={entry}>
          <div className="grid content-start gap-2">
            <Skeleton className="h-4 w-24" />
            <Skeleton className="h-3 w-20" />
          </div>
          <div className="grid gap-3">
            <Skeleton className="h-16" />
            <Skeleton className="h-10" />
            <Skeleton className="h-24" />
          </div>
        </div>
      ))}
    </div>
  </Delayed>
)

/**
 * The alert role has the failure announced when this appears. `onRetry` is used directly as the
 * click handler and so receives the click event; a callback with optional parameters of its own
 * needs a wrapper.
 */
export const Unavailable = ({ onRetry }: { onRetry: () => void }) => (
  <div className="grid justify-items-center gap-4 py-16 text-center" role="alert">
    <p className="max-w-80 text-pretty text-soft-foreground">We couldn’t load the release notes. Check your connection and try again.</p>
    <Button onClick={onRetry} size="sm" type="button" variant="outline">
      Try again
    </Button>
  </div>
)
