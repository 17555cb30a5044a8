/*
 * Shows what changed in the app's releases. The route reads the earlier version from the address,
 * and `ReleaseNotes` combines it with the running version, the list of releases and any staged
 * build. `planPage` sorts these into newer, full and folded entries, and the rest of the component
 * draws that plan or says why there is no list yet.
 */
import { isDefinedError } from '@orpc/client'
import { useQuery } from '@tanstack/react-query'
import { useLocation } from '@tanstack/react-router'
import { readHref } from '../../../shared/screen-routes.ts'
import { Entry, FoldedEntries, LoadingEntries, ReadyToInstall, Unavailable } from '../../features/updates/release-notes/entries.tsx'
import { planPage } from '../../features/updates/release-notes/plan-page.ts'
import { useReleases } from '../../features/updates/release-notes/releases.ts'
import { CheckForUpdates } from '../../features/updates/check-for-updates.tsx'
import { useStagedBuild, useUpdateStatus } from '../../features/updates/use-update-status.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'

/** The changes in each release of the app. After an update, the address contains the previous version. */
export function ReleaseNotesRoute() {
  // `select` narrows the location to this one value, so other changes of the address cause no
  // render. A missing `since` becomes `undefined`, as the prop expects.
  const since = useLocation({ select: ({ href }) => readHref(href)?.search.get('since') ?? undefined })
  return <ReleaseNotes since={since} />
}

/**
 * Takes the version as a prop and doesn't read the address itself.
 */
export function ReleaseNotes({ since }: { since?: string }) {
  // The running version is never considered stale, so it isn't fetched again merely because of its
  // age.
  const { data: current } = useQuery(rpcClient.utils.appVersion.queryOptions({ staleTime: Infinity }))
  const { data: releases, error, isFetching, isPaused, refetch } = useReleases()
  const status = useUpdateStatus()
  const staged = useStagedBuild(status)?.version
  // Planned even before the list has arrived, from an empty one, because the notice of a staged
  // build doesn't wait for the releases.
  const plan = planPage(releases ?? [], { current, since, staged })
  // If the list doesn't include the running version, this release takes its place. It is already shown at the top.
  const full = plan.full.filter((release) => release !== plan.staged)
  // The order of the cases below matters. A list that is already there stays visible even if a
  // later fetch fails. `NOT_FOUND` comes before other errors, because it gets a message without a
  // retry button. A paused query, or an error with no fetch under way, offers a retry, and once
  // the new attempt is running the loading entries take over.
  return (
    <div className="size-full overflow-y-auto bg-background">
      <div className="@container mx-auto grid w-full max-w-200 gap-8 px-6 py-10 text-sm">
        <header className="flex flex-wrap items-center justify-between gap-x-4 gap-y-3">
          <h1 className="text-xl font-semibold">What’s new</h1>
          <CheckForUpdates />
        </header>
        {status && staged !== undefined && <ReadyToInstall release={plan.staged} status={status.type} version={staged} />}
        {releases ? (
          <>
            <FoldedEntries label="Newer versions" releases={plan.newer} />
            {full.length > 0 && (
              <section aria-label={plan.fresh ? 'New to you' : 'This version'}>
                {plan.fresh && since !== undefined && (
                  <p className="mb-6 border-b border-border pb-2 font-semibold">New since version {since}</p>
                )}
                <div>
                  {full.map((release) => (
                    <Entry key={release.version} release={release} yours={release.version === plan.current} />
                  ))}
                </div>
              </section>
            )}
            <FoldedEntries label="Earlier versions" releases={plan.folded} />
          </>
        ) : isDefinedError(error) && error.code === 'NOT_FOUND' ? (
          <p className="py-16 text-center text-soft-foreground">This version has no release notes.</p>
        ) : isPaused || (error && !isFetching) ? (
          <Unavailable onRetry={() => void refetch()} />
        ) : (
          <LoadingEntries />
        )}
      </div>
    </div>
  )
}
