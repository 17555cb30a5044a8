import { useQuery } from '@tanstack/react-query'
import { useEffect, useState, type ReactElement, type ReactNode } from 'react'
import type { UpdateStatus } from '../../../shared/updates.ts'
import { openSettings } from '../../common/modals/settings-modal.ts'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../kit/ui/tooltip.tsx'
import { useInstallAsksForPassword, useRestartToUpdate } from './use-install-update.ts'
import { cornerBadge, getAriaLabel, type BadgeState } from './badge-state.ts'
import { UpdateReadyCard } from './update-ready-card.tsx'
import { UpdateStatusBadge } from './update-status-badge.tsx'
import { useStagedBuild } from './use-update-status.ts'

/** How long to show a result that needs no action. */
const PASSES_AFTER_MS = 8000
const PASSING: ReadonlySet<BadgeState['type']> = new Set(['cant-update', 'not-available'])

/** The badge in the window's corner. Only visible while there is something to say about an update. */
export function UpdateStatusIndicator() {
  const { data: status, dataUpdatedAt: toldAt } = useQuery(liveOptions(rpcClient.updates.live.status)())
  // The corner stretches its children to its full height, which the badge shouldn't have.
  return <span className="mx-1 flex items-center empty:hidden">{status && <Indicator status={status} toldAt={toldAt} />}</span>
}

/** Results from before this window was opened aren't shown. */
function Indicator({ status, toldAt }: { status: UpdateStatus; toldAt: number }) {
  const { restart, restarting } = useRestartToUpdate(status.type)
  const [passedAt, setPassedAt] = useState(toldAt)
  const staged = useStagedBuild(status)
  const badge: BadgeState | undefined = restarting
    ? { type: 'installing' }
    : (cornerBadge(status) ?? (staged && { type: 'downloaded', ...staged }))
  const passes = badge !== undefined && PASSING.has(badge.type)
  useEffect(() => {
    if (!passes || toldAt === passedAt) return undefined
    const timer = setTimeout(() => setPassedAt(toldAt), PASSES_AFTER_MS)
    return () => clearTimeout(timer)
  }, [passedAt, passes, toldAt])

  if (!badge || (passes && toldAt === passedAt)) return null
  if (badge.type === 'downloaded') {
    const install = () => void restart()
    const pill = <UpdateStatusBadge onClick={install} state={badge} />
    if (badge.version !== undefined)
      return (
        <UpdateReadyCard onRestart={install} version={badge.version}>
          {pill}
        </UpdateReadyCard>
      )
    return <Told words={<RestartWords />}>{pill}</Told>
  }
  const act = badge.type === 'error' ? () => void rpcClient.preferences.checkForUpdates.call().catch(() => {}) : openAbout
  return (
    <Told
      words={
        <div>
          {getAriaLabel(badge)}
          {badge.type === 'error' && <div>Press to check again.</div>}
        </div>
      }
    >
      <UpdateStatusBadge onClick={act} state={badge} />
    </Told>
  )
}

/** A component of its own, because checking for the password takes a moment and is only needed before a restart. */
const RestartWords = () => `Restart to update${useInstallAsksForPassword() ? '. Your computer asks for your password first.' : ''}`

/** Opens the row of Settings with the app's version. */
const openAbout = () => openSettings({ kind: 'row', mark: 'version', tab: 'General' })

const Told = ({ children, words }: { children: ReactElement; words: ReactNode }) => (
  <Tooltip>
    <TooltipTrigger asChild>{children}</TooltipTrigger>
    <TooltipContent>{words}</TooltipContent>
  </Tooltip>
)
