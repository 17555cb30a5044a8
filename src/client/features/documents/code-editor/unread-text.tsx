import { useMemo } from 'react'
import { usePullOnDiskChange } from '../../../common/files/live/use-pull-on-disk-change.ts'

type UnreadTextProps = { error: Error | null; hostPath: string; readAgain: () => Promise<unknown> }

/** Shown when a text couldn't be read. Reads it again as soon as the file is created or changed. */
export function UnreadText({ error, hostPath, readAgain }: UnreadTextProps) {
  const file = useMemo(
    () => ({
      async pull() {
        await readAgain()
      },
    }),
    [readAgain],
  )
  usePullOnDiskChange(hostPath, file)
  return <p className="p-4 text-sm text-destructive-ink">{error?.message || 'Couldn’t read the file'}</p>
}
