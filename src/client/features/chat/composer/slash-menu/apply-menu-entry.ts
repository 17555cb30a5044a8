/*
 * Carries out the picked menu entry on the editor: actions and commands only take the slash word
 * away and run, while apps and skills leave a chip.
 */
import type { EditorView } from '@milkdown/kit/prose/view'
import { dispatchOwnStep } from '../plugins/own-step.ts'
import { promptSchema } from '../prompt-document/schema.ts'
import type { MenuEntry } from './entries.ts'
import type { SlashRange } from './slash-range.ts'

/** Replaces the slash word with a chip, or removes it and runs the chosen action. */
export function applyMenuEntry(view: EditorView, { from, to }: SlashRange, entry: MenuEntry): void {
  if (entry.kind === 'action' || entry.kind === 'command') {
    // The range isn't mapped here, so it must fit the current document. Deleting first lets
    // onSelect start from a text without the slash word.
    view.dispatch(view.state.tr.delete(from, to))
    view.focus()
    return entry.kind === 'action' ? entry.action.onSelect() : entry.command.onSelect()
  }
  const chip =
    entry.kind === 'app'
      ? promptSchema.node('app', { name: entry.app.name, slug: entry.app.slug })
      : promptSchema.node('skill', { name: entry.skill.id })
  dispatchOwnStep(view, view.state.tr.replaceWith(from, to, [chip, promptSchema.text(' ')]).scrollIntoView())
  view.focus()
}
