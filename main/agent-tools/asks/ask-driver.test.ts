import type { AskAnswer, PermissionAskRecord } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import { ANSWER_FRESH_MS, askStates } from '@tesselwick/workspace/lib/agent-tools/asks/ask-states.ts'
import { loadChatIndex } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { installWorkspaceHost } from '@tesselwick/workspace/lib/host.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { publisher } from '../../base/publisher.ts'
import { createChatDisk } from '../../shell/file-system/chat-disk.fixture.ts'
import { startAskDriver } from './ask-driver.ts'
import { noActor } from './asks.fixture.ts'
import type { ChatAsks } from './chat-asks.ts'
import type { AskWakes } from './services.ts'

test('a chat’s row hears when an answer has waited a day for its computer, because the card then asks again', async () => {
  installWorkspaceHost({ publisher })
  createChatDisk()
  await loadChatIndex()
  const chat = ChatIdSchema.parse('2026-07-03-posters-x7k2qd')
  const [here, away] = [newDeviceId(), newDeviceId()]
  const at = new Date(Date.now() - ANSWER_FRESH_MS + 1000)
  const askers = [{ at, sessionId: StoreId.newSessionId() }]
  const ask: PermissionAskRecord = {
    id: 'a',
    kind: 'permission',
    on: 'folder',
    target: '/Posters',
    askedAt: at,
    askers,
    device: away,
    stage: { is: 'open' },
  }
  const answer: AskAnswer = { ask: 'a', at, device: here, given: { kind: 'permission', decision: 'allowed' } }
  const asks = {
    device: here,
    chatAskStates: async () => askStates({ asks: [ask], answers: [answer], now: new Date() }),
    forgetGoneChats: async () => {},
  }
  const driver = startAskDriver(noActor, { asks: asks as unknown as ChatAsks, wakes: {} as AskWakes, report: () => {} })
  onTestFinished(() => driver.stop())
  const heard = vi.fn<(id: string, kind: string) => void>()
  onTestFinished(publisher.subscribe('record.changed', ({ id, kind }) => heard(id, kind)))
  await driver.launched
  await driver.driveAsks(chat)
  expect(heard).not.toHaveBeenCalled()
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(chat, 'agent'), 5000)
})
