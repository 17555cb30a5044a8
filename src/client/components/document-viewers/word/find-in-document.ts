import type { Node } from 'prosemirror-model'

export type DocumentMatch = { from: number; to: number }

/** Every place that holds the words, in any case, drawn or not. A paragraph's text is searched as one, however many styles it has. */
export function findInDocument(document: Node, words: string): DocumentMatch[] {
  const wanted = words.toLowerCase()
  const matches: DocumentMatch[] = []
  document.descendants((block, start) => {
    if (!block.isTextblock) return true
    let text = ''
    const positions: number[] = []
    block.descendants((node, offset) => {
      for (let index = 0; index < (node.text?.length ?? 0); index++) positions.push(start + 1 + offset + index)
      text += node.text ?? ''
    })
    const searched = text.toLowerCase()
    // A few letters grow longer in lower case; there the places would be wrong.
    const held = searched.length === text.length ? searched : text
    for (let at = held.indexOf(wanted); at >= 0; at = held.indexOf(wanted, at + wanted.length)) {
      matches.push({ from: positions[at]!, to: positions[at + wanted.length - 1]! + 1 })
    }
    return false
  })
  return matches
}
