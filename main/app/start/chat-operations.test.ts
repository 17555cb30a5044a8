/*
 * Checks both ways in which a chat can be in front of the person, using one faked window and faked
 * kept state.
 */
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { expect, test, vi } from 'vitest'
import { chatHref } from '../../../src/shared/screen-routes.ts'
import { keptState } from '../kept-state/kept-state.ts'
import type { AppWindows } from '../windows/app-windows.ts'
import { setAppWindows } from '../windows/current-windows.ts'
import { chatOperations } from './chat-operations.ts'

test('the person has a chat in front of them in the selected tab, and in a small window above it', () => {
  const [inTab, floating, closed] = ['2026-01-05-tab-x7k2qd', '2026-01-05-small-x7k2qe', '2026-01-05-closed-x7k2qf'].map((id) =>
    ChatIdSchema.parse(id),
  )
  // The cast is needed because the object has only the three methods that `isUpInWindow` calls.
  setAppWindows({ hrefUpIn: () => chatHref(inTab), idOf: () => 'app', list: () => [{ id: 1 }] } as unknown as AppWindows)
  // The draft has no `chatId` and must be skipped without hiding the chat after it.
  vi.spyOn(keptState, 'getWindowKeptState').mockReturnValue([
    { kind: 'draft', draftId: 'one' },
    { kind: 'chat', chatId: floating },
  ])
  expect([inTab, floating, closed].map(chatOperations.isUpInWindow)).toEqual([true, true, false])
})
