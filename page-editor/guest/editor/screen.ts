import type { ChangeSet } from '@codemirror/state'
import { indexPageSource, STAMP, type PageElement, type PageEntry, type PageNode } from '../../../src/shared/page-editor/page-source.ts'
import { changeList, type Change } from '../../../src/shared/page-editor/steps.ts'
import { tagsOf } from '../../../src/shared/page-editor/order.ts'
import { isScriptDriven, OWN_ATTRIBUTE, pageScriptsOf } from './page-scripts.ts'

export type PageScreen = ReturnType<typeof createPageScreen>

/** Elements that show nothing, or that can't be inserted again after the page has loaded. */
const NOT_DRAWN = 'head, head *, script, style, template, noscript, iframe, object, title'

/** Matches the elements on screen with those in the source. */
export function createPageScreen(page: Document, source: string) {
  let text = source
  let index = indexPageSource(source)
  let idsOfNodes = idsIn(index.entries)
  let elements: (Element | undefined)[] = []
  let ids = new WeakMap<Element, number>()
  for (const element of page.querySelectorAll(`[${STAMP}]`)) {
    const id = Number(element.getAttribute(STAMP))
    element.removeAttribute(STAMP)
    // For misnested markup the parser makes copies of an element, which come after it. The first one counts.
    if (!elements[id]) name(element, id)
  }
  function name(element: Element, id: number) {
    elements[id] = element
    ids.set(element, id)
  }
  const idOfNode = (node: PageNode) => idsOfNodes.get(node as PageElement)

  const isSameText = (shown: Text, written: string) => shown.data === written
  /** Whether an element matches its source, including everything in it. */
  function isAsWritten(element: Element, node: PageElement, isText = isSameText): boolean {
    const children = ownNodes(element)
    return (
      children.length === node.childNodes.length &&
      node.childNodes.every((child, at) => {
        const shown = children[at]
        if (isElement(child)) return shown instanceof Element && isSameElement(shown, child) && isAsWritten(shown, child, isText)
        return 'value' in child ? shown instanceof Text && isText(shown, child.value) : shown instanceof Comment
      })
    )
  }
  const isSameElement = (shown: Element, node: PageElement) =>
    shown.localName === node.tagName.toLowerCase() && (idOfNode(node) === undefined ? !ids.has(shown) : ids.get(shown) === idOfNode(node))

  const self = {
    text: () => text,
    index: () => index,
    elementOf: (entry: PageEntry | undefined) => entry && elements[entry.id],
    /** Shows an element's texts as its source has them, if texts are all that a script has changed. */
    putTextsBack(element: Element, node: PageElement): void {
      const texts: [shown: Text, written: string][] = []
      if (!isAsWritten(element, node, (...text) => texts.push(text) > 0)) return
      for (const [shown, written] of texts) if (shown.data !== written) shown.data = written
    },
    entryOf(element: Element | null | undefined): PageEntry | undefined {
      const id = element ? ids.get(element) : undefined
      return id === undefined ? undefined : index.entries[id]
    },
    isAsWritten,
    isDriven: (element: Element) =>
      isScriptDriven(
        pageScriptsOf(index),
        element,
        (each) => !ids.has(each as Element) && !['TBODY', 'COLGROUP'].includes((each as Element).tagName),
      ),

    /** Takes in a source in which only text has changed, so that every element keeps its id. */
    takeWords(next: string): void {
      if (next === text) return
      text = next
      index = indexPageSource(next)
      idsOfNodes = idsIn(index.entries)
    },

    /** Updates the page to a changed source. Returns the elements that changed, or undefined if only a reload can show the change. */
    show(next: string, changes: ChangeSet): Element[] | undefined {
      const [before, after] = [index, indexPageSource(next)]
      const places = changeList(changes)
      const isSame = String(tagsOf(before)) === String(tagsOf(after))
      const kept = keptElements({ after: after.entries, before: before.entries, changes, isSame, places })
      const changed: Element[] = []
      const plan: (() => void)[] = []
      const nodesBefore = new Map(before.entries.map((entry) => [elements[entry.id], entry.node]))
      const idsAfter = idsIn(after.entries)
      const made = new Map<number, Element>()
      const touches = (node: PageNode) => {
        const place = node.sourceCodeLocation
        // A page's body also has what follows its end tag, and may have none.
        return (
          !place ||
          node.nodeName === 'body' ||
          places.some(({ newFrom, newTo }) => newFrom <= place.endOffset && newTo >= place.startOffset)
        )
      }

      function make(node: PageElement): Element {
        const element = page.createElementNS(node.namespaceURI, node.tagName)
        for (const attribute of node.attrs) setAttribute(element, attribute)
        const id = idsAfter.get(node)
        if (id !== undefined) made.set(id, element)
        element.append(...node.childNodes.flatMap((child) => makeNode(child)))
        return element
      }
      const makeNode = (node: PageNode): Node[] =>
        isElement(node)
          ? [keptFor(node) ?? make(node)]
          : 'value' in node
            ? [new Text(node.value)]
            : 'data' in node
              ? [new Comment(node.data)]
              : []
      const keptFor = (node: PageElement) => {
        const id = idsAfter.get(node)
        return id === undefined ? undefined : kept.get(id)
      }

      /** Updates an element to match its new source. Returns whether that was possible. */
      function follow(element: Element, old: PageElement, node: PageElement): boolean {
        if (element.matches(NOT_DRAWN)) return JSON.stringify(plain(old)) === JSON.stringify(plain(node))
        const shown = ownNodes(element)
        if (shown.length !== old.childNodes.length) return false
        const fits = old.childNodes.every((child, at) => {
          const one = shown[at]
          return isElement(child)
            ? one instanceof Element
            : 'value' in child
              ? one instanceof Text && one.data === child.value
              : one instanceof Comment
        })
        if (!fits) return false
        const [texts, comments] = [shown.filter((one) => one instanceof Text), shown.filter((one) => one instanceof Comment)]
        // Elements that the parser added, such as a table's body. They have no ids, so they are matched by their order.
        const implied = shown.filter((one, at) => isElement(old.childNodes[at]) && !ids.has(one as Element)) as Element[]
        const list: Node[] = []
        for (const child of node.childNodes) {
          if (isElement(child)) {
            const own = idsAfter.has(child) ? keptFor(child) : implied.shift()
            const own_old = own && (nodesBefore.get(own) ?? (old.childNodes[shown.indexOf(own)] as PageElement | undefined))
            if (own && own_old && touches(child) && !follow(own, own_old, child)) return false
            if (!own && (child.tagName === 'script' || hasScript(child))) return false
            list.push(own ?? make(child))
          } else if ('value' in child) {
            const own = texts.shift()
            if (own && own.data !== child.value) {
              plan.push(() => void (own.data = child.value))
              changed.push(element)
            }
            list.push(own ?? new Text(child.value))
          } else list.push(comments.shift() ?? new Comment('data' in child ? child.data : ''))
        }
        if (list.length !== shown.length || list.some((one, at) => one !== shown[at])) {
          changed.push(...list.filter((one): one is Element => one instanceof Element && !shown.includes(one)))
          plan.push(() => {
            for (const one of shown) if (!list.includes(one) && one.parentNode === element) (one as ChildNode).remove()
            let place: Node | null = element.firstChild
            for (const one of list) {
              if (one === place) place = place.nextSibling
              else element.insertBefore(one, place)
            }
          })
        }
        if (JSON.stringify(old.attrs) !== JSON.stringify(node.attrs)) {
          plan.push(() => {
            for (const { name: gone } of old.attrs)
              if (!node.attrs.some((attribute) => attribute.name === gone)) element.removeAttribute(gone)
            for (const attribute of node.attrs) {
              const isNew = old.attrs.find((one) => one.name === attribute.name)?.value !== attribute.value
              if (isNew) setAttribute(element, attribute)
            }
          })
          changed.push(element)
        }
        return true
      }

      const roots = [before, after].map(({ document }) => document.childNodes.find(isElement))
      const [oldRoot, newRoot] = roots
      if (!oldRoot || !newRoot || !follow(page.documentElement, oldRoot, newRoot)) return undefined
      for (const act of plan) act()
      text = next
      index = after
      idsOfNodes = idsAfter
      elements = []
      ids = new WeakMap()
      for (const { id } of after.entries) {
        const element = kept.get(id) ?? made.get(id)
        if (element) name(element, id)
      }
      return Array.from(new Set(changed))
    },
  }

  type Kept = { before: PageEntry[]; after: PageEntry[]; changes: ChangeSet; isSame: boolean; places: Change[] }
  /** Returns the remaining elements, by their new ids. */
  function keptElements({ after, before, changes, isSame, places }: Kept): Map<number, Element> {
    const kept = new Map<number, Element>()
    const keep = (id: number, element: Element | undefined) => element && kept.set(id, element)
    if (isSame) for (const { id } of after) keep(id, elements[id])
    else {
      const byPlace = new Map(after.map((entry) => [entry.loc.startTag.startOffset, entry]))
      for (const { id, loc, tag } of before) {
        const { endOffset, startOffset } = loc.startTag
        if (places.some(({ from, to }) => from < endOffset && to > startOffset)) continue
        const entry = byPlace.get(changes.mapPos(startOffset, 1))
        if (entry?.tag === tag) keep(entry.id, elements[id])
      }
    }
    return kept
  }
  return self
}

const idsIn = (entries: readonly PageEntry[]) => new Map(entries.map(({ id, node }) => [node, id]))
export const isElement = (node: PageNode): node is PageElement => 'tagName' in node
const isOwn = (node: Node) => node instanceof Element && node.hasAttribute(OWN_ATTRIBUTE)
/** Returns an element's child nodes, without those that the editor added. */
export const ownNodes = (element: Element): Node[] => Array.from(element.childNodes).filter((node) => !isOwn(node))
const hasScript = (node: PageElement): boolean =>
  node.childNodes.some((child) => isElement(child) && (child.tagName === 'script' || hasScript(child)))
const plain = (node: PageNode): unknown =>
  isElement(node) ? [node.tagName, node.attrs, node.childNodes.map(plain)] : 'value' in node ? node.value : ''

function setAttribute(element: Element, { name, namespace, prefix, value }: PageElement['attrs'][number]) {
  // The page's content policy may forbid the attribute, but not this property.
  if (name === 'style' && element instanceof HTMLElement) element.style.cssText = value
  else if (namespace) element.setAttributeNS(namespace, prefix ? `${prefix}:${name}` : name, value)
  else element.setAttribute(name, value)
}
