import { useQuery } from '@tanstack/react-query'
import { useAtomValue } from 'jotai'
import { CircleAlert } from 'lucide-react'
import { useState } from 'react'
import type { ExceptionEvent } from '../../../shared/problem-reports/exception-event.ts'
import { openSettings } from '../../common/modals/settings-modal.ts'
import { setupUpAtom } from '../../common/base/setup-up.ts'
import { cn } from '../../kit/tools/cn.ts'
import { counted } from '../../kit/tools/counted.ts'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'
import { Popover, PopoverTrigger } from '../../kit/ui/popover.tsx'
import { CELL_CLASS, StripPopover } from '../../kit/ui/cells.tsx'
import { ErrorsPanel } from './errors-panel.tsx'

const NONE: readonly ExceptionEvent[] = []

/** Shows how many errors happened on this computer, and which. */
export function DeveloperErrors() {
  const { data: events = NONE } = useQuery(liveOptions(rpcClient.utils.live.exceptions)())
  const isSetupUp = useAtomValue(setupUpAtom)
  const [isOpen, setOpen] = useState(false)
  const total = events.reduce((sum, { count }) => sum + count, 0)
  if (total === 0) {
    if (isOpen) setOpen(false)
    return null
  }
  const label = counted(total, 'error')
  const viewLog = () => {
    setOpen(false)
    openSettings({ kind: 'row', mark: 'app-log', tab: 'General' })
  }
  return (
    <Popover onOpenChange={setOpen} open={isOpen}>
      <PopoverTrigger asChild>
        <button className={cn(CELL_CLASS, 'text-destructive-ink')} type="button">
          <CircleAlert size={13} />
          {label}
        </button>
      </PopoverTrigger>
      <StripPopover
        align="end"
        className="flex h-105 w-190 flex-col"
        maxHeight="26.25rem"
        style={{ maxWidth: 'calc(90vw / var(--content-zoom, 1))' }}
      >
        <ErrorsPanel events={events.toReversed()} label={label} {...(!isSetupUp && { onViewLog: viewLog })} />
      </StripPopover>
    </Popover>
  )
}
