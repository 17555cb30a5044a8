import { isMermaidLanguage } from '../../../../common/markdown/mermaid/is-mermaid-language.ts'

/** A fence that is shown as a card instead of code. */
export interface FenceRecord {
  id: number
  language: string
  content: string
  createdAt: number
}

/** The editor inserts the placeholder a moment later. A record without a placeholder is kept for this long. */
const UNPLACED_KEPT_MS = 2000

type Fences = ReturnType<typeof createFences>

/** The fences of one document. The editor gets an empty placeholder for each, into which React renders the card. */
function createFences() {
  let records: readonly FenceRecord[] = []
  let lastId = 0
  const listeners = new Set<() => void>()
  return {
    /** The placeholder for a fence's card. Undefined for a language that is shown as code. */
    render: (language: string, content: string): string | undefined => {
      const name = language.toLowerCase()
      if (name !== 'message' && name !== 'files' && !isMermaidLanguage(name)) return undefined
      const id = ++lastId
      records = [...records, { id, language: name, content, createdAt: Date.now() }]
      // Deferred, because the editor is in the middle of an update.
      queueMicrotask(() => listeners.forEach((listener) => listener()))
      return `<div class="md-fence" data-fence-id="${id}"></div>`
    },
    records: () => records,
    /** Removes the fences that are no longer on the page. */
    prune: (isPlaced: (id: number) => boolean): void => {
      const left = records.filter(({ createdAt, id }) => isPlaced(id) || Date.now() - createdAt < UNPLACED_KEPT_MS)
      if (left.length < records.length) records = left
    },
    subscribe: (listener: () => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

const documents = new WeakMap<HTMLElement, Fences>()

/** The fences of the document in an element. */
export function fencesOf(root: HTMLElement): Fences {
  const known = documents.get(root) ?? createFences()
  documents.set(root, known)
  return known
}
