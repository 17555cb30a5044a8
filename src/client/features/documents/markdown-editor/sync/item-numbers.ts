import type { Node } from '@milkdown/kit/prose/model'
import { $remark } from '@milkdown/kit/utils'
import type { List, ListItem, Nodes, Root } from 'mdast'
import type { Options } from 'remark-stringify'
import type { Processor } from 'unified'

// Most numbered lists count, so their items get new numbers after each change. In any other list, such as one of dates, each item has a
// `number` of its own.

declare module 'mdast' {
  interface ListItem {
    number?: number | null
  }
}

/** Whether a list with these numbers counts. Some people write the same first number everywhere and leave the counting to the reader. */
export const isCounting = (numbers: readonly number[]): boolean =>
  numbers.every((number, i) => number === numbers[0] + i) || (numbers[0] < 2 && numbers[1] === numbers[0])

export const hasOwnNumbers = (list: Node): boolean => list.children.some(({ attrs }) => typeof attrs.number === 'number')

/** The numbers of a list's items, as they are shown. */
export function numbersIn(list: Node): number[] {
  let next = Number(list.attrs.order ?? 1)
  return list.children.map(({ attrs }) => {
    const number = typeof attrs.number === 'number' ? attrs.number : next
    next = number + 1
    return number
  })
}

/** What a list tells by its numbers. */
export function toldByNumbers(list: Node, isTold: (item: Node) => boolean): string {
  if (!hasOwnNumbers(list)) return String(list.attrs.order)
  const numbers = numbersIn(list).filter((_, i) => isTold(list.child(i)))
  return isCounting(numbers) ? String(numbers[0]) : numbers.join()
}

interface Compiler {
  stack: Nodes[]
  sliceSerialize(token: object): string
}

/** Gives the items of lists that don't count their numbers. */
function readNumbers(this: Processor) {
  const data = this.data() as { fromMarkdownExtensions?: object[] }
  const exit = {
    listItemValue(this: Compiler, token: object) {
      const item = this.stack.at(-1)
      if (item?.type === 'listItem') item.number = Number(this.sliceSerialize(token))
    },
  }
  data.fromMarkdownExtensions = [...(data.fromMarkdownExtensions ?? []), { exit }]
  return (tree: Root) => {
    const waiting: Nodes[] = [tree]
    for (let node = waiting.pop(); node; node = waiting.pop()) {
      if (node.type === 'list' && node.ordered) settle(node)
      if ('children' in node) waiting.push(...node.children)
    }
  }
}

function settle(list: List): void {
  if (isCounting(list.children.flatMap(({ number }) => number ?? []))) for (const item of list.children) item.number = null
  else list.start = 1
}

export const itemNumbers = $remark('itemNumbers', () => readNumbers)

/** Text right above a list would swallow any first number but 1. */
export const needsRoom = (first: number | null | undefined): boolean => typeof first === 'number' && first !== 1

type Write = NonNullable<NonNullable<Options['handlers']>['listItem']>

/** Writes an item with its own number, or else the next one. */
export const writeItem: Write = (item: ListItem, parent, state, info) => {
  const { children, ordered, start } = parent?.type === 'list' ? parent : { children: [item] }
  const at = children.indexOf(item)
  const own = children.findLastIndex(({ number }, i) => i <= at && typeof number === 'number')
  const number = own < 0 ? (start ?? 1) + at : (children[own].number ?? 1) + at - own
  const marker = `${ordered ? number : ''}${state.bulletCurrent ?? '-'}`
  const inside = ' '.repeat(marker.length + 1)
  const tracker = state.createTracker(info)
  tracker.move(`${marker} `)
  tracker.shift(inside.length)
  const exit = state.enter('listItem')
  const written = state.indentLines(state.containerFlow(item, tracker.current()), (line, i, isBlank) =>
    i ? (isBlank ? '' : inside) + line : marker + (isBlank ? '' : ' ') + line,
  )
  exit()
  return written
}
