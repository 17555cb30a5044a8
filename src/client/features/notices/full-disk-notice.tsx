/*
 * Shows a lasting warning for each full disk that the live query reports. When the list changes,
 * the effect's cleanup dismisses the earlier toasts before new ones are drawn, so a disk with room
 * again loses its warning.
 */
import { useQuery } from '@tanstack/react-query'
import { HardDrive } from 'lucide-react'
import { useEffect } from 'react'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'
import { toast } from '../../kit/ui/toast/index.ts'
import { BELL_TOASTER, BellToast } from './loud-notices.tsx'

const BODY = 'Tesselwick can’t save what you write now. Free some space there, and it’s saved by itself.'

/** Names each disk on which the app can no longer save what the person writes, until there is room again. */
export function useFullDiskNotice(): void {
  const { data: disks } = useQuery(liveOptions(rpcClient.workspace.computer.live.fullDisks)())
  useEffect(() => {
    // Until the query has data, nothing is shown and the cleanup has nothing to dismiss.
    const shown = disks?.map(({ name }) => showFullDisk(name ? `“${name}” is full` : 'Your disk is full'))
    return () => shown?.forEach(toast.dismiss)
  }, [disks])
}

function showFullDisk(title: string): string {
  const draw = (id: string) => (
    <BellToast body={BODY} close={{ label: 'Close', run: () => toast.dismiss(id) }} icon={HardDrive} title={title} tone="danger" />
  )
  // The infinite duration rules out a timeout, so the toast stays until it is dismissed.
  return toast.drawn(draw, { id: title, title, description: BODY, duration: Infinity, toasterId: BELL_TOASTER, warning: true })
}
