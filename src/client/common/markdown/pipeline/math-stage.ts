import 'katex/dist/katex.min.css'
import rehypeKatex from 'rehype-katex'
import type { PluggableList } from 'unified'
import { FORMULA_SYNTAX } from './formula-syntax.ts'

/** An invalid formula stays plain text. */
export const mathStage: { syntax: PluggableList; tree: PluggableList } = {
  syntax: FORMULA_SYNTAX,
  tree: [[rehypeKatex, { errorColor: 'currentColor', strict: 'ignore' }]],
}
