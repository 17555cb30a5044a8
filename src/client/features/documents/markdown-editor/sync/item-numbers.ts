import type { Node } from '@milkdown/kit/prose/model'
import { $remark } from '@milkdown/kit/utils'
import { leavesCounting } from '@tesselwick/shared/markdown/item-numbers.ts'
import type { List, ListItem, Nodes, Root } from 'mdast'
import type { Options } from 'remark-stringify'

// Most numbered lists count, so their items get new numbers after each change. In any other list, such as one of dates, each item has a
// `number` of its own.

export const countsUp = (numbers: readonly number[]): boolean => numbers.every((number, i) => number === numbers[0] + i)
const isCounted = (numbers: readonly number[]) => countsUp(numbers) || leavesCounting(numbers[0], numbers[1])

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

/** The same list, in which each item has its number. */
export function withOwnNumbers(list: Node): Node {
  const numbers = numbersIn(list)
  const items = list.children.map((item, i) => item.type.create({ ...item.attrs, number: numbers[i] }, item.content))
  return list.type.create({ ...list.attrs, order: 1 }, items)
}

/** What a list tells by its numbers. */
export function toldByNumbers(list: Node, isTold: (item: Node) => boolean): string {
  if (!hasOwnNumbers(list)) return String(list.attrs.order)
  const numbers = numbersIn(list).filter((_, i) => isTold(list.child(i)))
  return isCounted(numbers) ? String(numbers[0]) : numbers.join()
}

/** Leaves numbers only to the items of lists that don't count. */
function readNumbers(tree: Root): void {
  const waiting: Nodes[] = [tree]
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if (node.type === 'list' && node.ordered) settle(node)
    if ('children' in node) waiting.push(...node.children)
  }
}

function settle(list: List): void {
  if (isCounted(list.children.flatMap(({ number }) => number ?? []))) for (const item of list.children) item.number = null
  else list.start = 1
}

export const itemNumbers = $remark('itemNumbers', () => () => readNumbers)

/** Text right above a list would swallow any first number but 1. */
export const needsRoom = (first: number | null | undefined): boolean => typeof first === 'number' && first !== 1

type Write = NonNullable<NonNullable<Options['handlers']>['listItem']>

/** In a list that doesn't count, an item without a number gets the next one. */
export function fillNumbers({ children, start }: List): void {
  if (!children.some(({ number }) => typeof number === 'number')) return
  let next = start ?? 1
  for (const item of children) next = (item.number ??= next) + 1
}

export const writeItem: Write = (item: ListItem, parent, state, info) => {
  const { children, ordered, start } = parent?.type === 'list' ? parent : { children: [item] }
  const number = item.number ?? (start ?? 1) + children.indexOf(item)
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
