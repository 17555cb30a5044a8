import 'katex/dist/katex.min.css'
import rehypeKatex from 'rehype-katex'
import remarkMath from 'remark-math'
import type { PluggableList } from 'unified'

/** Formulas need double dollars, because a single dollar usually means money. An invalid formula stays plain text. */
export const mathStage: { syntax: PluggableList; tree: PluggableList } = {
  syntax: [[remarkMath, { singleDollarTextMath: false }]],
  tree: [[rehypeKatex, { errorColor: 'currentColor', strict: 'ignore' }]],
}
