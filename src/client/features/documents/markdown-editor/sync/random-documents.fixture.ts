import type { Node } from '@milkdown/kit/prose/model'
import type { EditorState, Transaction } from '@milkdown/kit/prose/state'

type Random = ReturnType<typeof seeded>

/** Returns the same numbers for the same seed. */
export function seeded(seed: number) {
  const next = () => {
    seed = (seed + 0x6d2b79f5) | 0
    let value = Math.imul(seed ^ (seed >>> 15), 1 | seed)
    value = (value + Math.imul(value ^ (value >>> 7), 61 | value)) ^ value
    return ((value ^ (value >>> 14)) >>> 0) / 4294967296
  }
  const below = (limit: number) => Math.floor(next() * limit)
  const pick = <T>(list: readonly T[]): T => list[below(list.length)]
  return { below, pick, chance: (share: number) => next() < share }
}

const WORDS =
  'choir tour a_b snake_case 2*3 coach Büro 日本 [x] bill! (sum) "quoted" it’s 1. #5 e.g. a|b C:\\dir <3 &amp; & ~ tea-time x^2 http://a.example/b_c end.'.split(
    ' ',
  )

function words(random: Random, count = 1 + random.below(9)): string {
  return Array.from({ length: count }, () => {
    const word = random.pick(WORDS).replace('|', '')
    const style = random.below(22)
    const name = random.pick(['one', 'Two', 'three'])
    if (style === 0) return `__${random.pick(['bold', 'very bold'])}__`
    if (style === 1) return `**${random.pick(['strong', 'much'])}**`
    if (style === 2) return `_${random.pick(['slanted', 'so so'])}_`
    if (style === 3) return `\`${random.pick(['a_b', 'x * y'])}\``
    if (style === 4) return `[${random.pick(['link', 'see here'])}][${name}]`
    if (style === 5) return `[${name}]`
    if (style === 6) return '[site](https://a.example/x_y "Title")'
    if (style === 7) return 'word[^1]'
    if (style === 8) return '<kbd>K</kbd>'
    if (style === 9) return '~~gone~~'
    if (style === 10) return '![pic](a%20b.png)'
    if (style === 11) return 'a\\_b \\* c'
    return word
  }).join(' ')
}

const wrapped = (random: Random, between = '\n') =>
  Array.from({ length: 1 + random.below(3) }, () => words(random)).join(random.chance(0.1) ? `  ${between}` : between)

/** List items can begin with any block. */
const BEGINNINGS = ['# Heading', '> quoted', '```js\nlet a_b = 1\n```', '| a | b |\n|--|--|\n| c | d |', '- inner']

function list(random: Random, depth = 0): string {
  const bullet = random.pick(['-', '*', '+', '1.', '3)'])
  const gap = random.chance(0.25) ? '\n\n' : '\n'
  const space = random.chance(0.15) ? '   ' : ' '
  const inside = ' '.repeat(bullet.length + space.length)
  const start = Number.parseInt(bullet)
  const isDates = start > 0 && random.chance(0.3)
  return Array.from({ length: 1 + random.below(5) }, (_, i) => {
    const marker = start ? `${isDates ? 1 + random.below(31) : start + i}${bullet.at(-1)}` : bullet
    const task = !start && random.chance(0.2) ? random.pick(['[ ] ', '[x] ']) : ''
    let text = `${marker}${space}${task}${wrapped(random, `\n${random.chance(0.2) ? '' : inside}`)}`
    if (!task && random.chance(0.06)) text = `${marker}${space}${random.pick(BEGINNINGS).replaceAll('\n', `\n${inside}`)}`
    if (depth < 2 && random.chance(0.2)) text += `\n${list(random, depth + 1).replace(/^(?=.)/gm, inside)}`
    if (random.chance(0.07)) text += `\n\n${inside}${words(random)}`
    return text
  }).join(gap)
}

const BLOCKS: ((random: Random) => string)[] = [
  (random) => wrapped(random),
  (random) => wrapped(random),
  (random) => wrapped(random),
  (random) => `${'#'.repeat(1 + random.below(4))} ${words(random, 3)}${random.pick(['', '', ' ##'])}`,
  (random) => `${words(random, 2)}\n${random.pick(['===', '---'])}`,
  (random) => list(random),
  (random) => list(random),
  (random) => list(random),
  (random) => wrapped(random).replace(/^/gm, random.pick(['> ', '>'])),
  (random) => `> [!NOTE]\n> ${words(random)}`,
  (random) => `> ${list(random).replaceAll('\n', '\n> ')}`,
  (random) => `${random.pick(['```', '~~~~'])}`.replace(/.+/, (fence) => `${fence}js title="a b"\nlet a_b = 1\n\n\tif (a) b()\n${fence}`),
  () => '    indented code\n\n    \tmore',
  (random) => random.pick(['***', '---', '- - -', '___']),
  (random) => `<div class="x">\n${words(random, 3)}\n</div>`,
  () => '<!-- a comment\n\nover lines -->',
  (random) =>
    `| a | ${words(random, 1)} |\n|--|:-:|\n${Array.from({ length: 1 + random.below(4) }, () => `|${words(random, 2)}| x |`).join('\n')}`,
  () => '<br />',
]

/** A Markdown file that mixes the styles of many people and programs. */
export function randomMarkdown(random: Random, size = 1 + random.below(12)): string {
  const definitions = ['[one]: https://one.example/a_b', '[Two]: <b c> "T"', '[three]:\n  /three', '[^1]: A note.\n\n    With more.']
  const blocks = Array.from({ length: size }, () => random.pick(BLOCKS)(random))
  for (const definition of definitions) if (random.chance(0.6)) blocks.splice(random.below(blocks.length + 1), 0, definition)
  let text = random.chance(0.1) ? random.pick(['\n', '\n\n \n', '\uFEFF']) : ''
  blocks.forEach((block, i) => {
    const indent = random.chance(0.05) && !/^[<[]/.test(block) ? ' ' : ''
    text += block.replace(/^(?=.)/gm, indent)
    if (i < blocks.length - 1) text += random.chance(0.06) ? '\n' : random.pick(['\n\n', '\n\n', '\n\n', '\n\n\n', '\n  \n', '\n\n\n\n'])
  })
  text += random.pick(['\n', '\n', '\n', '', '\n\n'])
  if (random.chance(0.15)) text = `---\ntitle: A\n---\n${text}`
  return random.chance(0.15) ? text.replaceAll('\n', '\r\n') : text
}

const TYPED = [
  'x',
  ' ',
  'new words',
  '*',
  '_',
  '#',
  '- ',
  '1. ',
  '[',
  ']',
  '\\',
  '`',
  '<',
  '&',
  '|',
  '~',
  '!',
  '>',
  'é',
  '[one]',
  'a_b_c',
  'https://x.example',
]

/** Text that has ended up next to HTML must be separated from it in the file, so it is read as two blocks. */
function mixesHtml(doc: Node): boolean {
  let isMixed = false
  doc.descendants((node) => {
    isMixed ||= node.children.some(
      ({ type, attrs, marks }) => type.name === 'html' && /\n|<!--/.test(attrs.value) && (node.childCount > 1 || marks.length > 0),
    )
  })
  return isMixed
}

/** A change like a person would make, or undefined if it isn't possible here. */
export function randomEdit(random: Random, state: EditorState): Transaction | undefined {
  const lines: { node: Node; at: number }[] = []
  state.doc.descendants((node, at) => {
    if (node.isTextblock) lines.push({ node, at: at + 1 })
  })
  if (!lines.length) return undefined
  const { node, at } = random.pick(lines)
  const tr = state.tr
  const place = at + random.below(node.content.size + 1)
  const kind = random.below(13)
  try {
    if (kind < 5) tr.insertText(random.pick(TYPED), place)
    else if (kind < 7) tr.delete(place, Math.min(at + node.content.size, place + 1 + random.below(6)))
    else if (kind === 7) tr.split(place, random.chance(0.5) ? 2 : 1)
    else if (kind === 8) {
      const block = random.below(state.doc.childCount)
      let start = 0
      for (let i = 0; i < block; i++) start += state.doc.child(i).nodeSize
      // Without its note, a reference is just text.
      if (state.doc.childCount > 1 && state.doc.child(block).type.name !== 'footnote_definition')
        tr.delete(start, start + state.doc.child(block).nodeSize)
    } else if (kind === 9) {
      const { strong, emphasis, inlineCode } = state.schema.marks
      tr.addMark(place, Math.min(at + node.content.size, place + 5), random.pick([strong, emphasis, inlineCode]).create())
    } else if (kind === 11) {
      const isInCell = state.doc.resolve(place).node(-1).type.spec.tableRole !== undefined
      if (!node.type.spec.code && !isInCell) tr.insert(place, state.schema.nodes.hardbreak.create())
    } else if (kind === 10) {
      const paragraph = state.schema.nodes.paragraph.create(null, random.chance(0.7) ? state.schema.text(`${random.pick(TYPED)}y`) : null)
      let start = 0
      for (let i = random.below(state.doc.childCount + 1); i > 0; i--) start += state.doc.child(i - 1).nodeSize
      tr.insert(start, paragraph)
    } else tr.join(at - 1)
    tr.doc.check()
  } catch {
    return undefined
  }
  return tr.docChanged && !mixesHtml(tr.doc) ? tr : undefined
}
