/*
 * Asks for hiding rules by sending the frame's address, then applies each reply: its styles go
 * into an adopted style sheet, and `watches` starts an observer. From then on, new classes, ids
 * and hrefs are sent back in batches, so that later replies can bring further styles.
 */
import type { ScriptChannel } from '@tesselwick/desktop/types/partitions.ts'

/** The properties of a page's elements that lists refer to. */
export type Features = { classes: string[]; ids: string[]; hrefs: string[] }

export type FrameHides = { styles: string; watches?: boolean }

/** Runs in every frame, isolated from the page's scripts. Injected as text. */
export function hideInFrame(channel: ScriptChannel) {
  const address = location.href
  const known = new Set<string>()
  const waiting = new Set<Element>()
  let isWaiting = false

  function look() {
    isWaiting = false
    const features: Features = { classes: [], ids: [], hrefs: [] }
    const note = (list: string[], kind: string, value: string | null) => {
      // The kind is part of the key because all three share one set: an id "ad" is kept as "#ad"
      // and a class "ad" as ".ad", so neither hides the other.
      if (!value || known.has(kind + value)) return
      known.add(kind + value)
      list.push(value)
    }
    for (const root of waiting)
      for (const element of [root, ...root.querySelectorAll('[id], [class], [href]')]) {
        note(features.ids, '#', element.getAttribute('id'))
        note(features.hrefs, '>', element.getAttribute('href'))
        for (const name of element.classList) note(features.classes, '.', name)
      }
    waiting.clear()
    if (features.classes.length + features.ids.length + features.hrefs.length) channel.send({ address, features })
  }
  function add(node: Node) {
    if (!(node instanceof Element)) return
    waiting.add(node)
    if (isWaiting) return
    isWaiting = true
    // Elements added in these 25 ms join the same batch.
    setTimeout(look, 25)
  }
  function watch() {
    // The observer reports later changes only, so the tree that already exists is queued here.
    if (document.documentElement) add(document.documentElement)
    new MutationObserver((changes) => {
      for (const { addedNodes, target, type } of changes) {
        if (type === 'attributes') add(target)
        else addedNodes.forEach(add)
      }
    }).observe(document, { attributes: true, attributeFilter: ['class', 'id', 'href'], childList: true, subtree: true })
  }

  channel.onMessage((value) => {
    const { styles, watches } = value as FrameHides
    if (styles) {
      const sheet = new CSSStyleSheet()
      sheet.replaceSync(styles)
      document.adoptedStyleSheets.push(sheet)
    }
    if (watches) watch()
  })
  // Comes last, so that the listener is in place before an answer can arrive.
  channel.send({ address })
}
