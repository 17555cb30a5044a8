/*
 * Lines up the window's status signs and buttons. Its own part is the connection sign, which joins
 * two sources, the browser's network state and the status that the live query follows, and draws
 * nothing while both are fine.
 */
import { useQuery } from '@tanstack/react-query'
import { CloudOff, WifiOff } from 'lucide-react'
import { useNetworkStatus } from '../../hooks/use-network-status.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { CommandMenuButton } from '../command-menu/command-menu-button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../ui/tooltip.tsx'
import { late } from '../late.tsx'
import { ActivityButton } from './activity-button.tsx'

const UpdateStatusIndicator = late(async () => (await import('../updates/update-status-indicator.tsx')).UpdateStatusIndicator)
const NotificationsBell = late(async () => (await import('./notices/notifications-bell.tsx')).NotificationsBell)

export const WindowCorner = () => (
  <>
    <UpdateStatusIndicator />
    <NetworkStatusIndicator />
    <CommandMenuButton />
    <ActivityButton />
    <NotificationsBell />
  </>
)

/** Says when the computer is offline or the app's service isn't responding. */
function NetworkStatusIndicator() {
  // Counts as online until the first answer, so that no warning flashes while the window loads.
  const { data: followed = 'online' } = useQuery(liveOptions(rpcClient.network.live.status)())
  // The browser notices a lost connection first.
  const status = useNetworkStatus() === 'offline' ? 'offline' : followed
  if (status === 'online') return null
  // Only `offline` is told apart. Whatever else is not `online` gets the words about the service,
  // and `StatusIcon` splits the cases the same way, so a new status needs a change in both.
  const words = status === 'offline' ? 'You’re offline' : 'Tesselwick’s service isn’t responding'
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span aria-label={words} className="grid size-7 place-items-center text-warning-ink [app-region:no-drag]" role="img">
          <StatusIcon status={status} />
        </span>
      </TooltipTrigger>
      <TooltipContent>{words}</TooltipContent>
    </Tooltip>
  )
}

const StatusIcon = ({ status }: { status: string }) => (status === 'offline' ? <WifiOff size={16} /> : <CloudOff size={16} />)
