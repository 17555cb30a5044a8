import type { Element, ElementContent, Root, RootContent } from 'hast'
import { toJsxRuntime, type Options } from 'hast-util-to-jsx-runtime'
import { cloneElement, memo, type ReactElement, type ReactNode } from 'react'
import { Fragment, jsx, jsxs } from 'react/jsx-runtime'
import { MARKDOWN_ELEMENTS } from './elements.tsx'
import { ArrivingBlockContext } from './streaming/arriving-fences.ts'
import { useHasEntered } from './streaming/use-has-entered.ts'
import { alignNumbers } from './table/align-numbers.ts'

const OPTIONS: Options = { Fragment, components: MARKDOWN_ELEMENTS, ignoreInvalidStyle: true, jsx, jsxs, passNode: true }

/** Elements that may contain a long text. Their children are rendered one by one, so that unchanged ones don't render again. */
const CONTAINERS = new Set(['blockquote', 'details', 'div', 'li', 'ol', 'section', 'table', 'tbody', 'thead', 'ul'])
const TABLE_PARTS = new Set(['table', 'tbody', 'thead'])

/** Elements whose bullets or bars are on the side where their text starts. */
const DIRECTED = new Set(['blockquote', 'ol', 'ul'])
const directionOf = ({ properties, tagName }: Element) => (DIRECTED.has(tagName) && !properties.dir ? { dir: 'auto' } : undefined)

/** Caches elements, because React skips an element that is the same object as before. */
const drawnPlain = new WeakMap<Element, ReactElement>()
const drawnInWords = new WeakMap<Element, ReactElement>()

/** Turns a tree into React elements. With `isEntering`, each word gets an element of its own for the animation. */
export const drawElements = (tree: Root, isEntering = false): ReactNode => <>{drawAll(tree.children, isEntering)}</>

function drawAll(nodes: readonly RootContent[], isEntering: boolean): ReactNode[] {
  const counts: Record<string, number> = {}
  const drawn: ReactNode[] = []
  for (const node of nodes)
    for (const piece of isEntering && node.type === 'text' ? splitIntoWords(node.value) : [node]) {
      if (piece.type === 'text') drawn.push(piece.value)
      if (piece.type !== 'element') continue
      const count = (counts[piece.tagName] ?? 0) + 1
      counts[piece.tagName] = count
      drawn.push(draw(piece, `${piece.tagName}-${count}`, isEntering))
    }
  return drawn
}

function draw(node: Element, key: string, isEntering: boolean): ReactElement {
  const drawn = isEntering ? drawnInWords : drawnPlain
  const known = drawn.get(node)
  if (known) return known
  const element = CONTAINERS.has(node.tagName) ? drawContainer(node, key, isEntering) : drawWhole(node, key, isEntering)
  drawn.set(node, element)
  return element
}

function drawContainer(node: Element, key: string, isEntering: boolean): ReactElement {
  const shell = toJsxRuntime({ ...node, children: [] }, OPTIONS) as ReactElement<{ node?: Element }>
  const { children } = node.tagName === 'table' ? alignNumbers(node) : node
  // Between the parts of a table, the only text is line breaks, which aren't valid there.
  const nodes = TABLE_PARTS.has(node.tagName) ? children.filter(({ type }) => type === 'element') : children
  const enters = isEntering && !OPAQUE_TAGS.has(node.tagName)
  const drawn = HOLDS_MANY.has(node.tagName) ? drawRuns(nodes, enters) : drawAll(nodes, enters)
  return cloneElement(shell, { key, ...directionOf(node), ...(typeof shell.type !== 'string' && { node }) }, drawn)
}

/** Children are compared in runs of this size, so that adding one to a long list costs no more than to a short one. */
const RUN_CHILDREN = 40
const HOLDS_MANY = new Set(['blockquote', 'ol', 'tbody', 'ul'])

function drawRuns(nodes: ElementContent[], isEntering: boolean): ReactNode[] {
  const count = Math.ceil(nodes.length / RUN_CHILDREN)
  return Array.from({ length: count }, (_, run) => (
    <ChildRun
      isEntering={isEntering}
      isLast={run === count - 1}
      key={run}
      nodes={nodes.slice(run * RUN_CHILDREN, (run + 1) * RUN_CHILDREN)}
    />
  ))
}

type ChildRunProps = { isEntering: boolean; isLast: boolean; nodes: ElementContent[] }

const ChildRun = memo(
  function ChildRun({ isEntering, isLast, nodes }: ChildRunProps) {
    const hasEntered = useHasEntered(isEntering && !isLast)
    return drawAll(nodes, isEntering && !hasEntered)
  },
  (before, now) =>
    before.isEntering === now.isEntering &&
    before.isLast === now.isLast &&
    before.nodes.length === now.nodes.length &&
    before.nodes.every((node, index) => node === now.nodes[index]),
)

function drawWhole(node: Element, key: string, isEntering: boolean): ReactElement {
  const own = node.tagName === 'tr' ? withWholeAmounts(node) : node
  const element = toJsxRuntime(isEntering ? animateChildren(own) : own, OPTIONS) as ReactElement<object>
  if (node.tagName !== 'pre') return cloneElement(element, { key })
  return (
    <ArrivingBlockContext key={key} value={node.data?.arriving}>
      {element}
    </ArrivingBlockContext>
  )
}

/** Elements that aren't split into words, because their text is measured, highlighted or rendered elsewhere. */
const OPAQUE_TAGS: ReadonlySet<string> = new Set(['code', 'details', 'pre', 'svg', 'math', 'table'])

/** Puts each word of an element into its own span. The style sheet animates a span when it appears, so the existing words don't move. */
function animateChildren(node: Element): Element {
  if (OPAQUE_TAGS.has(node.tagName)) return node
  const children = node.children.flatMap((child): ElementContent[] => {
    if (child.type === 'text') return splitIntoWords(child.value)
    return [child.type === 'element' ? animateChildren(child) : child]
  })
  return { ...node, children }
}

/** Longer texts aren't split into words, because with each new word all of their elements would be created again. */
const MAX_ENTERING_LENGTH = 10_000

function splitIntoWords(text: string): ElementContent[] {
  if (text.length > MAX_ENTERING_LENGTH) return [{ type: 'text', value: text }]
  return text
    .split(/(\s+)/)
    .filter(Boolean)
    .map((piece) => {
      const word = { type: 'text', value: piece } as const
      return /^\s/.test(piece) ? word : { type: 'element', tagName: 'span', properties: { dataStreamWord: '' }, children: [word] }
    })
}

const NUMBER = String.raw`[+\-−]?\d[\d.,'’]*`
/** A number with its unit or currency, before or after it: "€ 1,149", "1.28 kg". */
const AMOUNT = new RegExp(
  String.raw`((?:\p{Sc}|(?<!\p{L})[A-Z]{3})[ \u202f]${NUMBER}|${NUMBER}[ \u202f](?:[%‰]|\p{Sc}|°?\p{L}{1,3}(?![\p{L}\d])))`,
  'u',
)

/** Prevents line breaks between a number and its unit in a table row. */
function withWholeAmounts<Node extends Element>(node: Node): Node {
  if (node.tagName === 'code') return node
  const children = node.children.flatMap((child): ElementContent[] => {
    if (child.type === 'element') return [withWholeAmounts(child)]
    if (child.type !== 'text' || !/\d/.test(child.value)) return [child]
    return child.value
      .split(AMOUNT)
      .map((value, index): ElementContent => {
        const text = { type: 'text', value } as const
        return index % 2 ? { type: 'element', tagName: 'span', properties: { className: ['whitespace-nowrap'] }, children: [text] } : text
      })
      .filter((piece) => piece.type !== 'text' || piece.value)
  })
  return { ...node, children }
}
