/*
 * Keeps one lasting toast for each disk that refuses writes, in the same layer as the bell's
 * toasts. The effect redraws them whenever the live list changes, and takes them down when it is
 * empty or the component unmounts.
 */
import { refusalWords } from '@tesselwick/shared/refusing-disk.ts'
import { useQuery } from '@tanstack/react-query'
import { HardDrive } from 'lucide-react'
import { useEffect } from 'react'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'
import { toast } from '../../kit/ui/toast/index.ts'
import { BELL_TOASTER, BellToast } from './loud-notices.tsx'

const FULL = 'Tesselwick can’t save what you write now. Free some space there, and it’s saved by itself.'
const OTHERWISE = 'Tesselwick can’t save there now. What you write is saved by itself as soon as it can.'

/** Names each disk on which the app can't save what the person writes, for as long as that lasts. */
export function useRefusingDiskNotice(): void {
  const { data: disks } = useQuery(liveOptions(rpcClient.workspace.computer.live.refusingDisks)())
  useEffect(() => {
    const shown = disks?.map((disk) => showRefusal(refusalWords(disk), disk.why === 'full' ? FULL : OTHERWISE))
    // Runs before the next list is shown, so a disk that has recovered loses its toast.
    return () => shown?.forEach(toast.dismiss)
  }, [disks])
}

function showRefusal(title: string, body: string): string {
  const draw = (id: string) => (
    <BellToast body={body} close={{ label: 'Close', run: () => toast.dismiss(id) }} icon={HardDrive} title={title} tone="danger" />
  )
  // The title is also the id, so two disks described in the same words would share one toast.
  return toast.drawn(draw, { id: title, title, description: body, duration: Infinity, toasterId: BELL_TOASTER, warning: true })
}
