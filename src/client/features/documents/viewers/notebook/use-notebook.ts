import { useQuery } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { shareEqualDeep } from '../../../../kit/tools/share-equal-deep.ts'
import { parseNotebook, type Notebook, type NotebookCell } from './read/parse-notebook.ts'

/**
 * A program may still be writing the file. An unreadable version counts as an error only once the file has been unchanged for this long.
 */
const HALF_WRITTEN_MS = 3000

export type KeyedNotebook = Notebook & { keys: readonly string[] }

/**
 * Loads the notebook at an address. Each version of the file has its own address. Until a new version is read, the previous one stays, and
 * its unchanged parts are reused.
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

/** The last text that was loaded, and the last notebook that could be parsed. */
type Shown = { text: string; notebook?: KeyedNotebook; error?: unknown }

function readText(text: string, before: KeyedNotebook | undefined): Shown {
  try {
    const notebook = parseNotebook(text)
    return { text, notebook: shareNotebook(before, { ...notebook, keys: keysOf(notebook.cells) }) }
  } catch (error) {
    return { text, notebook: before, error }
  }
}

/** Keys cells by their own id, without their position, so that inserting a cell leaves those below it unchanged. */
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

/** Whether `isSo` has been true for a while with the same `version`. */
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
