import type TurndownService from 'turndown'

/** Limits what a page can claim: a cell may say that it is a thousand columns wide. */
const MAX_SPAN = 50

/** Collected while a table's cells and rows are converted, which happens before the table itself. */
type Shape = { columns: number; isHeaded: boolean; isLayout: boolean; rows: number }

/** Converts tables to Markdown with one line per row, in time that grows only with their length. */
export function tables(service: TurndownService): void {
  const shapes = new WeakMap<Node, Shape>()
  const shapeOf = (part: Node): Shape => {
    const table = (part as HTMLElement).closest('table')
    let shape = table ? shapes.get(table) : undefined
    if (!shape) {
      shape = { columns: 0, isHeaded: false, isLayout: !table || isLayout(table), rows: 0 }
      if (table) shapes.set(table, shape)
    }
    return shape
  }

  service.addRule('part of a table', { filter: ['thead', 'tbody', 'tfoot'], replacement: (content) => content })
  service.addRule('caption', { filter: 'caption', replacement: (content) => `\n\n${content.trim()}\n\n` })
  service.addRule('cell', {
    filter: ['th', 'td'],
    replacement(content, node) {
      if (shapeOf(node).isLayout) return `\n\n${content}\n\n`
      const line = content
        .trim()
        .replace(/\s*\n\s*/g, '<br>')
        .replaceAll('|', String.raw`\|`)
      return ` ${line} |${'  |'.repeat(spanOf(node) - 1)}`
    },
  })
  service.addRule('row', {
    filter: 'tr',
    replacement(content, node) {
      const shape = shapeOf(node)
      if (shape.isLayout) return content
      const cells = Array.from((node as HTMLElement).children)
      shape.columns = Math.max(
        shape.columns,
        cells.reduce((sum, cell) => sum + spanOf(cell), 0),
      )
      if (!shape.rows++) shape.isHeaded = node.parentNode?.nodeName === 'THEAD' || cells.every(({ nodeName }) => nodeName === 'TH')
      return `\n|${content}`
    },
  })
  service.addRule('table', {
    filter: 'table',
    replacement(content, node) {
      const { columns, isHeaded, isLayout } = shapeOf(node)
      if (isLayout) return `\n\n${content}\n\n`
      const start = content.search(/^\|/m)
      const [first, ...rest] = content.slice(start).trim().split(/\n+/)
      const divider = `|${' --- |'.repeat(columns)}`
      // Markdown tables need a header row, so add an empty one.
      const rows = isHeaded ? [first, divider, ...rest] : [`|${'  |'.repeat(columns)}`, divider, first, ...rest]
      return `\n\n${content.slice(0, start).trim()}\n\n${rows.join('\n')}\n\n`
    },
  })
}

/**
 * Whether a table is only used for layout. This holds for a single cell, and for contents that can't go on one line: code or another table.
 */
const isLayout = (table: Element) => table.querySelector('table, pre') !== null || table.querySelectorAll('td, th').length < 2

const spanOf = (cell: Node) => Math.min(Math.max(1, Number((cell as Element).getAttribute('colspan')) || 1), MAX_SPAN)
