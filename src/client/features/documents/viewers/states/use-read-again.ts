import { useMemo, useRef } from 'react'
import { usePullOnDiskChange } from '../../../../common/files/live/use-pull-on-disk-change.ts'
import { useMarkUpdated } from './use-updated-note.ts'

export type ReadAgain = () => Promise<{ data: { version: string } | undefined }>

/** For a read-only view of a file that is usually edited live: reads the file again after each write, and tells the person. */
export function useReadAgain(hostPath: string, version: string, readAgain: ReadAgain | undefined): void {
  const markUpdated = useMarkUpdated()
  const shown = useRef(version)
  const file = useMemo(
    () =>
      readAgain && {
        async pull() {
          const { data } = await readAgain()
          if (!data || data.version === shown.current) return
          shown.current = data.version
          markUpdated()
        },
      },
    [markUpdated, readAgain],
  )
  usePullOnDiskChange(hostPath, file)
}
