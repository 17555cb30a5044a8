/*
 * Checks that fileNewChatAsListed moves a new chat into the project the inbox is filtered by, and
 * leaves an earlier pick alone while there is no such filter.
 */
import { createStore } from 'jotai'
import { expect, test } from 'vitest'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { freshTabsModel } from '../../../common/tabs/model/strip-model.ts'
import { chatFiltersAtom, NO_FILTERS } from '../list/filters.ts'
import { newChatBoxesAtom } from '../new-chat/boxes.ts'
import { fileNewChatAsListed, pickNewChatProject } from './new-chat-project.ts'

test('a new chat goes into the project that the inbox shows, whichever tab it was opened in', () => {
  const store = createStore()
  store.set(appTabsAtom, freshTabsModel('/chats', 'second'))
  pickNewChatProject(store, { projectId: 'tour', tabId: 'second' })
  // A function, so that each check reads the store as it is at that moment.
  const project = () => store.get(newChatBoxesAtom)['second']?.projectId
  // No filter has been set in this store yet, so "tour" has to stay.
  fileNewChatAsListed(store)
  expect(project()).toBe('tour')
  store.set(chatFiltersAtom, { ...NO_FILTERS, project: 'paper' })
  fileNewChatAsListed(store)
  expect(project()).toBe('paper')
})
