import { useQuery } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { shareEqualDeep } from '../../../lib/share-equal-deep.ts'
import { parseNotebook, type Notebook, type NotebookCell } from './read/parse-notebook.ts'

/** A program may be in the midst of writing the file. What can't be read counts only once the file has been left alone for so long. */
const HALF_WRITTEN_MS = 3000

export type KeyedNotebook = Notebook & { keys: readonly string[] }

/**
 * The notebook at an address. A new version of the file is a new address; until that one is read, the last one stays, and of it every
 * part that is still the same.
 */
export function useNotebook(url: string): KeyedNotebook | undefined {
  const { data: text, error } = useQuery({
    queryKey: ['notebook-file', url],
    async queryFn({ signal }) {
      const response = await fetch(url, { signal })
      if (!response.ok) throw new Error(`Failed to load file: ${response.statusText}`)
      return response.text()
    },
    gcTime: 0,
    retry: false,
  })
  const [last, setLast] = useState<Shown>()
  let shown = last
  if (text !== undefined && text !== last?.text) {
    shown = readText(text, last?.notebook)
    setLast(shown)
  }
  const failure: unknown = error ?? shown?.error
  const hasFailed = useHasLasted(failure !== undefined, url)
  if (failure !== undefined && (hasFailed || !shown?.notebook)) throw failure
  return shown?.notebook
}

/** The last text that came, and the last notebook that could be read. */
type Shown = { text: string; notebook?: KeyedNotebook; error?: unknown }

function readText(text: string, before: KeyedNotebook | undefined): Shown {
  try {
    const notebook = parseNotebook(text)
    return { text, notebook: shareNotebook(before, { ...notebook, keys: keysOf(notebook.cells) }) }
  } catch (error) {
    return { text, notebook: before, error }
  }
}

/** A cell's own name, without its place: a cell that is put in above leaves those below as they are. */
function keysOf(cells: readonly NotebookCell[]): string[] {
  const taken = new Set<string>()
  return cells.map(({ id }) => {
    const name = id.replace(/^\d+-/, '')
    const key = taken.has(name) ? id : name
    taken.add(key)
    return key
  })
}

function shareNotebook(last: KeyedNotebook | undefined, next: KeyedNotebook): KeyedNotebook {
  if (!last) return next
  const before = new Map(last.keys.map((key, index) => [key, last.cells[index]]))
  const cells = next.cells.map((cell, index) => shareEqualDeep(before.get(next.keys[index]!), cell))
  return shareEqualDeep(last, { ...next, cells })
}

/** Whether something has been so for a while, all of it with the same `version`. */
function useHasLasted(isSo: boolean, version: string): boolean {
  const [hasLasted, setLasted] = useState(false)
  useEffect(() => {
    if (!isSo) return undefined
    const wait = setTimeout(() => setLasted(true), HALF_WRITTEN_MS)
    return () => {
      clearTimeout(wait)
      setLasted(false)
    }
  }, [isSo, version])
  return hasLasted
}
