import { useQuery } from '@tanstack/react-query'
import { useEffect, useState, type ReactElement, type ReactNode } from 'react'
import type { UpdateStatus } from '../../../shared/updates.ts'
import { openSettings } from '../../atoms/settings-modal.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../ui/tooltip.tsx'
import { useInstallAsksForPassword, useRestartToUpdate } from '../use-install-update.ts'
import { cornerBadge, getAriaLabel, type BadgeState } from './badge-state.ts'
import { UpdateReadyCard } from './update-ready-card.tsx'
import { UpdateStatusBadge } from './update-status-badge.tsx'
import { useStagedBuild } from './use-update-status.ts'

/** For how long an answer stands that leaves nothing to do. */
const PASSES_AFTER_MS = 8000
const PASSING: ReadonlySet<BadgeState['type']> = new Set(['cant-update', 'not-available'])

/** The pill in the window's corner, while an update has something to tell. */
export function UpdateStatusIndicator() {
  const { data: status, dataUpdatedAt: toldAt } = useQuery(liveOptions(rpcClient.updates.live.status)())
  // The corner stretches its controls to the height of the window's own; the pill keeps its own.
  return <span className="mx-1 flex items-center empty:hidden">{status && <Indicator status={status} toldAt={toldAt} />}</span>
}

/** An answer that was given before this window opened is none to it. */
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

/** Only who is about to restart needs to know: to find out takes the computer a moment. */
const RestartWords = () => `Restart to update${useInstallAsksForPassword() ? '. Your computer asks for your password first.' : ''}`

/** Settings tells where the app's version stands. */
const openAbout = () => openSettings({ kind: 'row', mark: 'version', tab: 'General' })

const Told = ({ children, words }: { children: ReactElement; words: ReactNode }) => (
  <Tooltip>
    <TooltipTrigger asChild>{children}</TooltipTrigger>
    <TooltipContent>{words}</TooltipContent>
  </Tooltip>
)
