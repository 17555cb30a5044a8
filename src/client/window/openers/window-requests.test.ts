import { expect, test } from 'vitest'
import type { ShowRequest } from '../../../shared/window-requests.ts'
import { answer, type RequestHandlers } from './window-requests.ts'

test.each<[ShowRequest, string]>([
  [{ type: 'openNewChat' }, 'newChat'],
  [{ type: 'newChat', words: 'Hello', project: 'x' }, 'newChatFromLink Hello x'],
  [{ type: 'openFile', hostPath: '/C#/a' }, 'openFile /C#/a'],
  [{ type: 'openScreen', href: '/apps' }, 'openScreen /apps'],
  [{ type: 'missingFile', name: 'a', folder: '/x' }, 'missingFile a /x'],
  [{ type: 'notOpened', count: 1 }, 'say One more file wasn’t opened'],
  [{ type: 'notOpened', count: 7 }, 'say 7 more files weren’t opened'],
  [{ type: 'fileNotOpened', name: 'a', why: 'closed' }, 'say “a” can’t be opened'],
  [{ type: 'fileNotOpened', name: 'a', why: 'elsewhere' }, 'say “a” is on another computer'],
  [{ type: 'pageNotOpened', host: 'a.test', why: 'notKept' }, 'say Couldn’t open the page of a.test'],
  [{ type: 'stayed', what: 'tab', holding: 'what you entered in “Form”' }, 'say The tab stays in its window'],
  [{ type: 'linkNotOpened' }, 'say Couldn’t open this link'],
])('%j is shown once', (ask, done) => {
  const said: string[] = []
  const handlers = new Proxy({} as RequestHandlers, {
    get: (_, name) => (first: string | { title: string }, second?: string) =>
      said.push([String(name), typeof first === 'object' ? first.title : first, second].filter(Boolean).join(' ')),
  })
  answer(handlers, ask)
  expect(said).toEqual([done])
})
