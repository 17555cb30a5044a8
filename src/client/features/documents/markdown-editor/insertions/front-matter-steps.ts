import { isHistoryTransaction, redo, undo } from '@milkdown/kit/prose/history'
import type { Node, Schema } from '@milkdown/kit/prose/model'
import { Plugin, PluginKey } from '@milkdown/kit/prose/state'
import { Step, StepMap, StepResult } from '@milkdown/kit/prose/transform'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { undoKeyOf } from '../../../../kit/undo/undo-keys.ts'
import { mergeFrontMatter } from './merge-front-matter.ts'

// The front matter isn't part of the editor's document, but its changes are steps of the same history, in order with the typing.

class FrontMatterStep extends Step {
  readonly from: string
  readonly to: string

  constructor(from: string, to: string) {
    super()
    this.from = from
    this.to = to
  }
  override apply(doc: Node) {
    return StepResult.ok(doc)
  }
  override getMap() {
    return StepMap.empty
  }
  override invert() {
    return new FrontMatterStep(this.to, this.from)
  }
  override map() {
    return this
  }
  override toJSON() {
    return { stepType: 'frontMatter', from: this.from, to: this.to }
  }
  static override fromJSON(_schema: Schema, { from, to }: { from: string; to: string }) {
    return new FrontMatterStep(from, to)
  }
}
Step.jsonID('frontMatter', FrontMatterStep)

type Taken = { steps: readonly FrontMatterStep[]; isFromHistory: boolean }
const key = new PluginKey<Taken | undefined>('frontMatter')

type FrontMatterHost = {
  now: () => string
  /** `isShown`: the rows above the text already show it. */
  set: (frontMatter: string, how: { isShown: boolean }) => void
}

/** Passes on each change of the front matter, also when it is undone or repeated. */
export const frontMatterSteps = ({ now, set }: FrontMatterHost) =>
  $prose(
    () =>
      new Plugin<Taken | undefined>({
        key,
        state: {
          init: () => undefined,
          apply(transaction, before) {
            const steps = transaction.steps.filter((step) => step instanceof FrontMatterStep)
            return steps.length ? { steps, isFromHistory: isHistoryTransaction(transaction) } : before
          },
        },
        view: () => ({
          update({ state }, before) {
            const taken = key.getState(state)
            if (!taken || taken === key.getState(before)) return
            for (const { from, to } of taken.steps) {
              // Others may have changed other properties since.
              const next = now() === from ? to : mergeFrontMatter(from, to, now()).frontMatter
              set(next, { isShown: !taken.isFromHistory && next === to })
            }
          },
        }),
      }),
  )

/** Changes the front matter as a step of the history. Changes with the same `group` in a row are undone together. */
export function changeFrontMatter(view: EditorView, { from, group, to }: { from: string; to: string; group?: string }): void {
  if (from === to) return
  const transaction = view.state.tr.step(new FrontMatterStep(from, to))
  // The history groups by this, whatever the time between two changes.
  view.dispatch(group === undefined ? transaction : transaction.setMeta('composition', group))
}

/** The editor's own keys for its history, for fields beside the text. Returns whether it was one. */
export function handleHistoryKey(view: EditorView, event: Parameters<typeof undoKeyOf>[0]): boolean {
  const way = undoKeyOf(event)
  if (!way) return false
  const command = way === 'redo' ? redo : undo
  command(view.state, view.dispatch)
  return true
}
