import { markFigures } from '../../../../kit/tools/cell-figures.ts'
import { inLists } from '../../markdown-editor/insertions/pasted-html.ts'

/**
 * What is copied of a Word file, as other programs write it: with headings and lists that every editor understands. The component marks them
 * only for itself.
 */
export function copiedHtml(copied: HTMLElement): string {
  markFigures(copied)
  for (const line of copied.querySelectorAll<HTMLElement>('p[data-style-id]')) {
    const level = /^(?:heading|title)\s?([1-6])?$/i.exec(line.dataset.styleId ?? '')
    if (!level) continue
    const heading = document.createElement(`h${level[1] ?? 1}`)
    // Headings are bold by themselves.
    for (const bold of line.querySelectorAll('strong')) bold.replaceWith(...bold.childNodes)
    heading.append(...line.childNodes)
    line.replaceWith(heading)
  }
  inLists(
    Array.from(copied.querySelectorAll<HTMLElement>('p[class*="docx-list-level-"]'), (line) => ({
      line,
      depth: Number(/docx-list-level-(\d)/.exec(line.className)?.[1]) + 1,
      tag: line.classList.contains('docx-list-numbered') ? 'ol' : 'ul',
    })),
  )
  // This says that the editor itself can read the rest.
  copied.querySelector('[data-pm-slice]')?.removeAttribute('data-pm-slice')
  return copied.innerHTML
}
