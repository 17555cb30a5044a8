import { useQuery } from '@tanstack/react-query'
import { refusalWords } from '@tesselwick/shared/refusing-disk.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import { RowLine } from '../activity-row/index.ts'
import { WorkingMark } from '../working-mark/working-mark.tsx'

/** Why the running turn waits: the chats' disk doesn't take what it has written. Undefined if it does. */
export function useDiskWait(): string | undefined {
  const { data: disks } = useQuery(liveOptions(rpcClient.workspace.computer.live.refusingDisks)())
  const refusing = disks?.find(({ hasChats }) => hasChats)
  return refusing && refusalWords(refusing)
}

/** Shown at the end of a running turn in place of what it would do next. */
export const DiskWaitRow = ({ why }: { why: string }) => <RowLine isLive label={`${why}. Waiting`} mark={<WorkingMark isResting />} />
