import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { addChat, loadChatIndex } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { ChatRecords } from '@tesselwick/workspace/lib/records/write/chat-records.ts'
import { installChatRecords } from '@tesselwick/workspace/lib/records/write/this-chat-records.ts'
import { expect, onTestFinished, test } from 'vitest'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { createChatDisk } from '../../shell/file-system/chat-disk.fixture.ts'
import { messageWith } from '../asks/asks.fixture.ts'
import { callTool } from './call-tool.fixture.ts'
import { FEEDBACK_OFFER_GAP_MS, OfferFeedback, recordFeedbackOffer } from './offer-feedback.ts'

const input = { title: 'It failed', writeup: 'It failed' }

test('if two chats offer feedback at once, only one shows a card, and that chat never does again', async () => {
  createChatDisk()
  const { chatsDir, workspaceMachineDir } = getWorkspaceConfig()
  const records = new ChatRecords({ app: '2.0.0', device: newDeviceId(), dirOf: (id) => path.join(chatsDir, id) })
  installChatRecords(records)
  onTestFinished(async () => {
    installChatRecords(undefined)
    await records.dispose()
  })
  await loadChatIndex()
  const chats = ['one', 'two'].map((name) => ({ chatId: ChatIdSchema.parse(name), sessionId: StoreId.newSessionId() }))
  for (const { chatId, sessionId } of chats) {
    await records.startSession(chatId, { id: sessionId, createdAt: new Date() })
    addChat(chatId, sessionId)
  }
  // A damaged record doesn't count as an offer.
  const file = path.join(workspaceMachineDir, 'feedback-offers.json')
  writeFileSync(file, '{')
  const offer = async (of: { chatId: ChatId; sessionId: (typeof chats)[0]['sessionId'] }) =>
    (await callTool(OfferFeedback, input, of)).output
  const answers = await Promise.all(chats.map(offer))
  expect(answers).toHaveLength(2)
  expect(answers).toEqual(expect.arrayContaining([{ offered: true }, { offered: false, reason: 'recent' }]))

  const shown = chats[answers.findIndex((answer) => answer?.offered === true)]
  if (!shown) throw new Error('No chat offered')
  const stored = { type: 'tool-offer_feedback', toolCallId: '1', state: 'output-available', output: { offered: true, outcome: 'sent' } }
  await records.appendMessageWithParts(shown.chatId, messageWith(shown.sessionId, 'assistant', [stored]))
  expect(await offer(shown)).toEqual({ offered: false, reason: 'this-chat' })
  expect(await offer({ ...shown, sessionId: StoreId.newSessionId() })).toEqual({ offered: false, reason: 'background' })

  const last = Date.parse(JSON.parse(readFileSync(file, 'utf8')).lastOfferedAt)
  expect(await recordFeedbackOffer(new Date(last + FEEDBACK_OFFER_GAP_MS - 1))).toBe('recent')
  expect(await recordFeedbackOffer(new Date(last + FEEDBACK_OFFER_GAP_MS))).toBeUndefined()
  Object.assign(getWorkspaceConfig(), { mayOfferFeedback: () => false })
  expect(await recordFeedbackOffer(new Date(last + 3 * FEEDBACK_OFFER_GAP_MS))).toBe('off')
})
