import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useStore } from 'jotai'
import { useEffect, useRef } from 'react'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { projectDetailsModalAtom } from './project-modals.ts'
import { saveInstructions, unsettledInstructionsAtom } from './state/unsettled-instructions.ts'

/** Saves instructions that a disk refused once all disks take what is written, as the person was told. Open details save their own. */
export function useRefusedInstructions(): void {
  const client = useQueryClient()
  const store = useStore()
  const { data: disks } = useQuery(liveOptions(rpcClient.workspace.computer.live.refusingDisks)())
  const canSave = disks?.length === 0
  /** If only the project's own file refuses, trying again and again would help nobody. */
  const tried = useRef(new Set<string>())
  useEffect(() => {
    if (!canSave) return
    for (const [projectId, left] of Object.entries(store.get(unsettledInstructionsAtom))) {
      const isOpen = store.get(projectDetailsModalAtom)?.projectId === projectId
      if (!left || left.theirs !== undefined || isOpen || tried.current.has(left.words)) continue
      // The words stay for the next start, or until the details open.
      saveInstructions({ client, now: left.words, projectId, store, was: left.began }).catch(() => tried.current.add(left.words))
    }
  }, [canSave, client, store])
}
