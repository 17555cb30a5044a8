import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { atom, getDefaultStore, useAtomValue } from 'jotai'
import type { Capture } from '../../../../shared/captures.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'

// The state of a developer's captures of the window, shared by every part of it.

export { captureUrl } from '../../../common/problem-reports/capture-url.ts'

const store = getDefaultStore()

const capturesVersionAtom = atom(0)
/** Makes every list read the folder of captures again. */
export const capturesChanged = (): void => store.set(capturesVersionAtom, (version) => version + 1)

/** The names of captures that were moved to the Trash, while that can still be undone. */
const trashedAtom = atom<ReadonlySet<string>>(new Set<string>())
/** The capture shown in the window's corner. */
export const captureThumbnailAtom = atom<Capture>()
export const captureEditorAtom = atom<Capture>()

/** All captures, newest first. */
export function useCaptures(): readonly Capture[] {
  const version = useAtomValue(capturesVersionAtom)
  const trashed = useAtomValue(trashedAtom)
  const options = rpcClient.captures.list.queryOptions()
  const { data = [] } = useQuery({ ...options, queryKey: [...options.queryKey, version] as never, placeholderData: keepPreviousData })
  return data.filter(({ name }) => !trashed.has(name))
}

/** Call this after a capture was edited or reverted, so that everything that shows it updates. */
export function captureSaved(saved: Capture): void {
  for (const shown of [captureThumbnailAtom, captureEditorAtom])
    store.set(shown, (capture) => (capture?.name === saved.name ? saved : capture))
  capturesChanged()
}

/** Copies a capture's description for a coding agent, or its path. */
export async function copyCaptureText(name: string, kind: 'agent' | 'path'): Promise<void> {
  try {
    const { note, path } = await rpcClient.captures.agentNote.call({ name })
    await navigator.clipboard.writeText(kind === 'agent' ? note : path)
    toast.success(kind === 'agent' ? 'Copied the capture for an agent' : 'Copied the path')
  } catch (cause) {
    toast.error('Couldn’t copy the capture', { cause })
  }
}

export async function trashCapture(name: string): Promise<void> {
  const { trash } = osConventions()
  setTrashed(name, true)
  try {
    await rpcClient.captures.trash.call({ name })
  } catch (cause) {
    setTrashed(name, false)
    toast.error(`Couldn’t move the capture to the ${trash}`, { cause })
    return
  }
  const thumbnail = store.get(captureThumbnailAtom)
  for (const shown of [captureThumbnailAtom, captureEditorAtom])
    store.set(shown, (capture) => (capture?.name === name ? undefined : capture))
  capturesChanged()

  let isUndone = false
  const undo = async () => {
    isUndone = true
    try {
      await rpcClient.captures.restore.call({ name })
      setTrashed(name, false)
      if (thumbnail?.name === name) store.set(captureThumbnailAtom, (shown) => shown ?? thumbnail)
      capturesChanged()
    } catch (cause) {
      toast.error('Couldn’t put the capture back', { cause })
    }
  }
  // If this fails, the capture is moved to the Trash the next time captures are listed.
  const finish = () => void (isUndone || rpcClient.captures.finishTrash.call({ name }).catch(() => undefined))
  toast(`Moved the capture to the ${trash}`, {
    action: { label: 'Undo', onClick: () => void undo() },
    onAutoClose: finish,
    onDismiss: finish,
  })
}

function setTrashed(name: string, isTrashed: boolean) {
  store.set(trashedAtom, (names) => {
    const next = new Set(names)
    if (isTrashed) next.add(name)
    else next.delete(name)
    return next
  })
}
