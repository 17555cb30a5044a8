/*
 * Runs finishSentDrafts on five drafts and a chat log with messages made from three of them. A
 * draft may go only if the chat holds a message with its id and its words, so two are deleted and
 * three stay.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { chat, headerOf, linesOf, message, minute, session, text } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { logFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import { expect, test } from 'vitest'
import { oldFiles } from '../old-files.fixture.ts'
import { finishSentDrafts } from './sent-drafts.ts'

test('a draft is deleted once its message is in the chat, but not if it contains unsent text', async () => {
  const draft = (id: string, at: Date, mark = `chat: ${chat}`) =>
    `---\nid: ${id}\ncreated: ${minute(0).toISOString()}\nupdated: ${at.toISOString()}\n${mark}\n---\n\nWords of ${id}\n`
  // The message of "again" says less than its draft, "unsent" has no message, and the chat of
  // "out" isn't a valid id. Those three must stay. A late change time doesn't save "marked", which
  // was already being sent.
  const drafts = {
    'replied/DRAFT.md': draft('replied', minute(1)),
    'replied/late.txt': 'never sent',
    'marked/DRAFT.md': draft('marked', minute(9), `sending: ${chat}`),
    'again/DRAFT.md': draft('again', minute(9)),
    'unsent/DRAFT.md': draft('unsent', minute(1)),
    'out/DRAFT.md': draft('out', minute(1), 'chat: ../../Mine'),
  }
  const trashed: string[] = []
  const trash = async (place: string) => void trashed.push(path.basename(place))
  const { at, given, texts } = oldFiles(
    Object.fromEntries(Object.entries(drafts).map(([name, text]) => [`.tesselwick/drafts/${name}`, text])),
    { trash },
  )
  const header = headerOf()
  // The messages are written at minute 2, after the last change to "replied" but before that to
  // "marked" and "again".
  const sent = Object.entries({ replied: 'Words of replied', marked: 'Words of marked', again: 'Words' }).flatMap(([fromDraft, words]) => {
    const record = message(header.id, minute(2))
    return [
      { ...record, message: { ...record.message, metadata: { ...record.message.metadata, fromDraft } } },
      text(header.id, record.message.id, words, minute(2)),
    ]
  })
  const folder = at(`.tesselwick/chats/${chat}`)
  mkdirSync(folder, { recursive: true })
  writeFileSync(path.join(folder, logFileName(header.id, header.device)), linesOf([session(header), ...sent]))

  const { done, left } = await finishSentDrafts(given)
  expect(done.toSorted()).toEqual(['marked', 'replied'].map((id) => expect.stringContaining(id)))
  expect(left).toEqual([])
  // A file that was never sent goes to the trash instead of being deleted with its draft.
  expect(trashed).toEqual(['late.txt'])
  expect(Object.values(texts()).filter((text) => text.startsWith('---\nid')).length).toBe(3)
})
