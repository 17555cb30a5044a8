import type { Nodes, Root } from 'mdast'
import { gfmAutolinkLiteral } from 'micromark-extension-gfm-autolink-literal'
import remarkCjkFriendly from 'remark-cjk-friendly/parseOnly'
import remarkCjkFriendlyStrikethrough from 'remark-cjk-friendly-gfm-strikethrough/parseOnly'
import remarkGfm from 'remark-gfm'
import type { PluggableList, Processor } from 'unified'
import { LINK_ENDS } from './link-ends.ts'

/** A single tilde is a letter like any other, as in “~20 or ~30”. */
export const GFM = { singleTilde: false }

/** The plugins for the syntax in which all Markdown is read. */
export const MARKDOWN_SYNTAX: PluggableList = [[remarkGfm, GFM], beyondGfm]

/** Reads bold words next to Chinese, Japanese and Korean signs, and ends bare links before `LINK_ENDS`. It must come after GFM. */
export function beyondGfm(this: Processor): void {
  remarkCjkFriendly.call(this)
  remarkCjkFriendlyStrikethrough.call(this, GFM)
  const data = this.data() as { micromarkExtensions?: object[]; fromMarkdownExtensions?: object[] }
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), LINK_SYNTAX]
  data.fromMarkdownExtensions = [...(data.fromMarkdownExtensions ?? []), { transforms: [endFoundLinks] }]
}

type Syntax = ReturnType<typeof gfmAutolinkLiteral>
type Construct = Extract<NonNullable<Syntax['text']>[string], { tokenize: unknown }>
type Effects = Parameters<Construct['tokenize']>[0]
type State = Parameters<Construct['tokenize']>[1]
type Code = Parameters<State>[0]

const SIGN = new RegExp(`[${LINK_ENDS}]`)
const isSign = (code: Code) => code !== null && code > 127 && SIGN.test(String.fromCharCode(code))

const gfmLinks = gfmAutolinkLiteral().text ?? {}
/** GFM's own links, by the letters with which they begin. */
const links = ['H', 'h', 'W', 'w'].flatMap((letter) => {
  const code = letter.charCodeAt(0)
  return [gfmLinks[code]].flat().flatMap((link) => (link && link.name !== 'emailAutolink' ? { code, link } : []))
})
const LINK_SYNTAX: Syntax = {
  disable: { null: [...new Set(links.flatMap(({ link }) => link.name ?? []))] },
  text: Object.fromEntries(links.map(({ code, link }) => [code, endingLink(link)])),
}

/** A mail address may begin with the same letters, and is tried first. */
function endingLink(link: Construct): Construct {
  return {
    ...link,
    name: `ending-${link.name}`,
    add: 'after',
    tokenize(effects, ok, nok) {
      return link.tokenize.call(this, withEndingParts(effects), ok, nok)
    },
  }
}

const withEndingParts = (effects: Effects): Effects => ({
  ...effects,
  attempt: (part, ok, nok) => effects.attempt(endingPart(part as Construct), ok, nok),
  check: (part, ok, nok) => effects.check(endingPart(part as Construct), ok, nok),
})

/** Lets a part of a link, such as its host or path, see the end of the text where there is a sign. */
function endingPart(part: Construct): Construct {
  return {
    ...part,
    tokenize(effects, ok, nok) {
      let isInside = true
      let given: Code = null
      const leave = (state: State) => () => {
        isInside = false
        return state(given)
      }
      const within = (state: State): State => {
        const isOwn = !ending.has(state)
        const step: State = (code) => {
          given = code
          const next = state(isOwn && isSign(code) ? null : code)
          if (next === state) return step
          return next && isInside ? within(next) : next
        }
        ending.add(step)
        return step
      }
      return within(part.tokenize.call(this, withEndingParts(effects), leave(ok), leave(nok)))
    },
  }
}
/** The states of such parts, which may contain each other. Only the innermost one sees the end. */
const ending = new WeakSet<State>()

/** GFM finds some links only after everything is read, such as those after an open bracket. These have no position. */
function endFoundLinks(node: Root | Nodes): void {
  if (!('children' in node)) return
  for (const [index, child] of node.children.entries()) {
    const [words] = child.type === 'link' && !child.position ? child.children : []
    const end = words?.type === 'text' ? words.value.search(SIGN) : -1
    if (child.type !== 'link' || words?.type !== 'text' || end < 0) {
      endFoundLinks(child)
      continue
    }
    const rest = words.value.slice(end)
    words.value = words.value.slice(0, end)
    child.url = child.url.slice(0, -rest.length)
    ;(node.children as Nodes[]).splice(index + 1, 0, { type: 'text', value: rest })
  }
}
