/*
 * Runs Milkdown's plugins against a context built by hand and puts a minimal view, with only a
 * state and a dispatch, around the editor state that they produce. The returned editor and view
 * share one state variable, so what is dispatched or shown through one is seen through the other.
 */
import { commands, config, editorState, editorStateCtx, init, keymap, parser, pasteRule, schema, serializer } from '@milkdown/kit/core'
import { Clock, Container, Ctx, type MilkdownPlugin } from '@milkdown/kit/ctx'
import { commonmark } from '@milkdown/kit/preset/commonmark'
import { gfm } from '@milkdown/kit/preset/gfm'
import type { Node } from '@milkdown/kit/prose/model'
import { EditorState, type Transaction } from '@milkdown/kit/prose/state'
import { itemSyntax } from '../blocks/list-items.ts'
import { readTildes, textSyntax } from './text-syntax.ts'
import { syncEditorOf } from './sync-editor.ts'

/** The editor's real parser, serializer and state plugins, without a page. */
export async function headlessEditor(extra: MilkdownPlugin[] = []) {
  // The editor measures its start with window events.
  const events = new EventTarget()
  // Globals that exist already are kept. The methods are bound because they need their event
  // target as `this`.
  for (const name of ['addEventListener', 'removeEventListener', 'dispatchEvent'] as const)
    (globalThis as Record<string, unknown>)[name] ??= events[name].bind(events)

  const ctx = new Ctx(new Container(), new Clock())
  const plugins = [
    init({} as never),
    config(readTildes),
    schema,
    parser,
    serializer,
    commands,
    keymap,
    pasteRule,
    editorState,
    ...commonmark,
    ...gfm,
    ...itemSyntax,
    ...extra,
    ...textSyntax,
  ]
  const starts = plugins.map((plugin) => plugin(ctx))
  // The plugins start together, since one can wait for a timer that a later one completes.
  await Promise.all(starts.map(async (start) => start()))

  let state = ctx.get(editorStateCtx)
  const view = {
    get state() {
      return state
    },
    dispatch(transaction: Transaction) {
      state = state.apply(transaction)
    },
  }
  return {
    editor: { ...syncEditorOf(ctx), view: () => view, flushTyping: () => {} },
    view,
    ctx,
    // Starts a new state with the same plugins, so the undo history is empty again.
    show: (doc: Node) => {
      state = EditorState.create({ doc, plugins: state.plugins })
    },
  }
}
