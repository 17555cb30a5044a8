/*
 * Lets Alt with an arrow key move the selected blocks one step up or down.
 */
import { keymap } from '@milkdown/kit/prose/keymap'
import type { Command } from '@milkdown/kit/prose/state'
import { $prose } from '@milkdown/kit/utils'
import { moveBlocks, targetsOf } from './change-block.ts'

const move =
  (step: -1 | 1): Command =>
  (state, _dispatch, view) => {
    const targets = targetsOf(state)
    // False without a view or targets, which leaves the key to other handlers.
    return !!view && targets.length > 0 && moveBlocks(view, targets, step)
  }

/** Moves the selected blocks, as lines of code are moved. */
export const blockKeys = $prose(() => keymap({ 'Alt-ArrowUp': move(-1), 'Alt-ArrowDown': move(1) }))
