import type { Download } from '@tesselwick/desktop/types/partitions.ts'

type Addresses = Pick<Download, 'address' | 'askedAddress'>

/**
 * What the person asked to save from a page, by the page's id. The download that follows is recognized by its address. Each note returns a
 * function that withdraws it: call that if no download begins, since the page may later start one of its own from the same address.
 */
export type AskedSaves = {
  /** For "Save Image As…" and the like, where the person wants to choose the place. */
  noteAskedSave(contentsId: string, address: string): () => void
  /** Whether the download was asked for in this way. Returns true only once. */
  takeAskedSave(contentsId: string, download: Addresses): boolean
  /** The person retries a failed download. */
  noteRetry(contentsId: string, address: string): () => void
  takeRetry(contentsId: string, download: Addresses): boolean
}

export function createAskedSaves(): AskedSaves {
  const [saves, retries] = [createMarks(), createMarks()]
  return { noteAskedSave: saves.note, takeAskedSave: saves.take, noteRetry: retries.note, takeRetry: retries.take }
}

function createMarks() {
  const marked = new Map<string, Set<string>>()
  const take = (contentsId: string, { address, askedAddress }: Addresses): boolean => {
    const addresses = marked.get(contentsId)
    const taken = addresses?.delete(askedAddress) || addresses?.delete(address) || false
    if (!addresses?.size) marked.delete(contentsId)
    return taken
  }
  return {
    take,
    note: (contentsId: string, address: string) => {
      marked.set(contentsId, (marked.get(contentsId) ?? new Set()).add(address))
      return () => void take(contentsId, { address, askedAddress: address })
    },
  }
}
