import { ORPCError } from '@orpc/client'
import { useMemo } from 'react'
import { usePullOnDiskChange } from '../../lib/live-files/use-pull-on-disk-change.ts'
import { LeftFile } from './left-text.tsx'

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
  return (
    <>
      {error instanceof ORPCError && error.code === 'NOT_FOUND' && <LeftFile hostPath={hostPath} onMade={() => void readAgain()} />}
      <p className="p-4 text-sm text-destructive-ink">{error?.message || 'Could not read the file'}</p>
    </>
  )
}
