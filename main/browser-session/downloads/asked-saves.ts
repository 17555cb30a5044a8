import type { Download } from '@tesselwick/desktop/types/partitions.ts'

type Addresses = Pick<Download, 'address' | 'askedAddress'>

/**
 * What the person asked to have saved from a page, by the page's id: the download that then begins is known by its address. Each note
 * answers what takes it back, for a download that does not begin: the page may have one of its own from there later.
 */
export type AskedSaves = {
  /** "Save Image As…" and the like: the person wants to say where. */
  noteAskedSave(contentsId: string, address: string): () => void
  /** Whether the download is such a one. It answers yes once. */
  takeAskedSave(contentsId: string, download: Addresses): boolean
  /** The person wants a download again that came to nothing. */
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
