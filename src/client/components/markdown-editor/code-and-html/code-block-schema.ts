import { codeBlockSchema } from '@milkdown/kit/preset/commonmark'
import { textblockTypeInputRule } from '@milkdown/kit/prose/inputrules'
import type { Node } from '@milkdown/kit/prose/model'
import { $inputRule } from '@milkdown/kit/utils'

/** The language of a block that is written between double dollars. A fence can ask for it too. */
export const FORMULA_LANGUAGE = 'LaTeX'
export const isFormula = (language: string): boolean => language.toLowerCase() === 'latex'

/** Code that keeps all of its fence's first line. */
export const codeBlockWithInfo = codeBlockSchema.extendSchema((before) => (ctx) => {
  const plain = before(ctx)
  return {
    ...plain,
    attrs: { ...plain.attrs, info: { default: '', validate: 'string' } },
    parseDOM: [
      {
        tag: 'pre',
        preserveWhitespace: 'full',
        getAttrs: (pre) => ({ language: languageOfPre(pre), info: pre.dataset.info ?? '' }),
      },
    ],
    toDOM: (node) => ['pre', { 'data-language': String(node.attrs.language), 'data-info': String(node.attrs.info) }, ['code', 0]],
    parseMarkdown: {
      match: ({ type }) => type === 'code' || type === 'math',
      runner(state, node, type) {
        const isMath = node.type === 'math'
        const { language, suffix } = splitLang(isMath ? FORMULA_LANGUAGE : ((node.lang as string | null) ?? ''))
        const info = infoOf(suffix, node.meta as string | null)
        state.openNode(type, { language: isFormula(language) ? FORMULA_LANGUAGE : language, info })
        if (node.value) state.addText(node.value as string)
        state.closeNode()
      },
    },
    toMarkdown: {
      match: (node) => node.type.name === 'code_block',
      runner(state, node) {
        const { language, info } = codeOf(node)
        const { lang, meta } = fenceWords(language, info)
        // What hangs on to the language itself has no place after dollars.
        if (isFormula(lang ?? '')) state.addNode('math', undefined, node.textContent, { meta })
        else state.addNode('code', undefined, node.textContent, { lang, meta })
      },
    },
  }
})

/** Three backticks begin a block of any language, such as C++, with what else hangs on to its name. */
export const typedFence = $inputRule((ctx) =>
  textblockTypeInputRule(/^```([^\s`]+)\s$/, codeBlockWithInfo.type(ctx), ([, word]) => {
    const { language, suffix } = splitLang(word)
    return { language, info: suffix }
  }),
)

const codeOf = ({ attrs }: Node): { language: string; info: string } => ({
  language: String(attrs.language ?? ''),
  info: String(attrs.info ?? ''),
})

/** Pages name the language of what they show in a class, as their renderer did. */
function languageOfPre(pre: HTMLElement): string {
  const named = pre.dataset.language ?? pre.dataset.lang
  if (named !== undefined) return named
  const classes = `${pre.className} ${pre.querySelector('code')?.className ?? ''} ${pre.parentElement?.className ?? ''}`
  return /(?:^|\s)(?:language|lang|highlight-source)-([\w+#.-]+)/.exec(classes)?.[1] ?? ''
}

/** A fence's first word is its language and what a program hung on to it: `ts:src/a.ts`, `js{3-5}`. */
function splitLang(word: string): { language: string; suffix: string } {
  const [language] = /^[^:{}()[\],;=]*/.exec(word)!
  return { language, suffix: word.slice(language.length) }
}

/** All that follows a fence's language, as one text that is written back as it was read. */
const infoOf = (suffix: string, meta: string | null | undefined): string => (meta ? `${suffix} ${meta}` : suffix)

/** What a fence opens with again. */
function fenceWords(language: string, info: string): { lang: string | null; meta: string | null } {
  const blank = info.indexOf(' ')
  const suffix = blank < 0 ? info : info.slice(0, blank)
  return { lang: language + suffix || null, meta: blank < 0 ? null : info.slice(blank + 1) }
}
