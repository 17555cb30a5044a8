import type { Element, Root } from 'hast'
import { toJsxRuntime, type Options } from 'hast-util-to-jsx-runtime'
import { cloneElement, memo, type ReactElement, type ReactNode } from 'react'
import { Fragment, jsx, jsxs } from 'react/jsx-runtime'
import { MARKDOWN_ELEMENTS } from './elements.tsx'
import { ArrivingBlockContext } from './streaming/arriving-fences.ts'
import { animateChildren, OPAQUE_TAGS, splitIntoWords } from './streaming/words.ts'
import { alignNumbers } from './table/align-numbers.ts'

const OPTIONS: Options = { Fragment, components: MARKDOWN_ELEMENTS, ignoreInvalidStyle: true, jsx, jsxs, passNode: true }

/** What may hold a long text. Its children are drawn one by one, so that those which stand are not drawn again. */
const CONTAINERS = new Set(['blockquote', 'details', 'div', 'li', 'ol', 'section', 'table', 'tbody', 'thead', 'ul'])
/** Between these a text is only a line break, which has no place there. */
const TABLE_PARTS = new Set(['table', 'tbody', 'thead'])

/** React leaves alone what comes as the same object again. */
const drawnPlain = new WeakMap<Element, ReactElement>()
const drawnInWords = new WeakMap<Element, ReactElement>()

/** A tree as React elements. While it enters, each of its words is an element of its own. */
export const drawElements = (tree: Root, isEntering = false): ReactNode => <>{childrenOf(tree, isEntering)}</>

function childrenOf(parent: Element | Root, isEntering: boolean): ReactNode[] {
  const isTable = parent.type === 'element' && TABLE_PARTS.has(parent.tagName)
  const counts: Record<string, number> = {}
  const drawn: ReactNode[] = []
  const add = (child: Root['children'][number]) => {
    if (child.type === 'text') {
      if (!isTable) drawn.push(child.value)
    } else if (child.type === 'element') {
      const count = (counts[child.tagName] ?? 0) + 1
      counts[child.tagName] = count
      drawn.push(draw(child, `${child.tagName}-${count}`, isEntering))
    }
  }
  for (const child of parent.children) {
    if (isEntering && child.type === 'text') splitIntoWords(child.value).forEach(add)
    else add(child)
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
  const shown = node.tagName === 'table' ? alignNumbers(node) : node
  const children = childrenOf(shown, isEntering && !OPAQUE_TAGS.has(node.tagName))
  return cloneElement(
    shell,
    { key, ...(typeof shell.type !== 'string' && { node }) },
    HOLDS_MANY.has(node.tagName) ? inRuns(children) : children,
  )
}

/** Children are compared a run at a time, so that one more in a long list costs no more than in a short one. */
const RUN_CHILDREN = 40
const HOLDS_MANY = new Set(['blockquote', 'ol', 'tbody', 'ul'])

const inRuns = (children: ReactNode[]): ReactNode[] =>
  Array.from({ length: Math.ceil(children.length / RUN_CHILDREN) }, (_, run) => (
    <ChildRun key={run}>{children.slice(run * RUN_CHILDREN, (run + 1) * RUN_CHILDREN)}</ChildRun>
  ))

const ChildRun = memo(
  ({ children }: { children: ReactNode[] }) => children,
  ({ children: before }, { children: now }) => before.length === now.length && before.every((child, index) => child === now[index]),
)

function drawWhole(node: Element, key: string, isEntering: boolean): ReactElement {
  const element = toJsxRuntime(isEntering ? animateChildren(node) : node, OPTIONS) as ReactElement<object>
  if (node.tagName !== 'pre') return cloneElement(element, { key })
  return (
    <ArrivingBlockContext key={key} value={node.data?.arriving}>
      {element}
    </ArrivingBlockContext>
  )
}
