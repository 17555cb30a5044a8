/*
 * Puts the indicators and buttons of the window's corner in a row. The network indicator combines
 * the browser's own view of the connection with the status that it follows over RPC, and shows
 * nothing while both are fine.
 */
import { useQuery } from '@tanstack/react-query'
import { CloudOff, WifiOff } from 'lucide-react'
import { useNetworkStatus } from '../../common/base/use-network-status.ts'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'
import { CommandMenuButton } from '../../features/command-menu/command-menu-button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../kit/ui/tooltip.tsx'
import { late } from '../../kit/ui/late.tsx'
import { ActivityButton } from '../../features/activity/activity-button.tsx'

/**
 * Dynamic imports keep the code of these two out of this module's static imports.
 */
const UpdateStatusIndicator = late(async () => (await import('../../features/updates/update-status-indicator.tsx')).UpdateStatusIndicator)
const NotificationsBell = late(async () => (await import('../../features/notices/notifications-bell.tsx')).NotificationsBell)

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
  // Counts as online until the first answer arrives, so no warning flashes up while the window
  // loads.
  const { data: followed = 'online' } = useQuery(liveOptions(rpcClient.network.live.status)())
  // The browser notices a lost connection first.
  const status = useNetworkStatus() === 'offline' ? 'offline' : followed
  // If the browser reports offline, that wins even while `followed` still says online.
  if (status === 'online') return null
  // Any status other than `online` and `offline` is described as a service that doesn't respond,
  // and `StatusIcon` divides them the same way.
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
