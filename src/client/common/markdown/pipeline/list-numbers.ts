import type { Element, Nodes } from 'hast'

/** The numbers of a list's items, as they are shown. An item without a number of its own goes on counting. */
export function numbersIn({ children, properties }: Element): number[] {
  let next = wholeNumber(properties.start) ?? 1
  return children.filter(isItem).map(({ properties: { value } }) => {
    const number = wholeNumber(value) ?? next
    next = number + 1
    return number
  })
}

const isItem = (node: Nodes): node is Element => node.type === 'element'

/** A text's own HTML may have any value. */
function wholeNumber(value: unknown): number | undefined {
  const number = Number.parseInt(String(value), 10)
  return Number.isNaN(number) ? undefined : number
}

/** The same list, in which only those items have a number that counting wouldn't give. Other programs can then go on counting. */
export function countedList(list: Element): Element {
  const numbers = numbersIn(list)
  let at = -1
  const children = list.children.map((child) => {
    if (!isItem(child)) return child
    at++
    const value = at > 0 && numbers[at] !== numbers[at - 1] + 1 ? String(numbers[at]) : undefined
    return { ...child, properties: { ...child.properties, value } }
  })
  return { ...list, properties: { ...list.properties, start: numbers[0] === 1 ? undefined : numbers[0] }, children }
}
