/*
 * Plays the app's start, and optionally an answer, in a workspace under the given root, then
 * prints the outcome as one line of JSON. What one process leaves on disk is all that the next one
 * with the same root and device has to go on. The patched file functions and the wake callback
 * share one countdown, which kills the process at zero. It is armed only once the card is
 * recorded, so setup doesn't count.
 */
import { appendFileSync, mkdirSync, writeSync } from 'node:fs'
import fs from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { addChat, loadChatIndex } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { installWorkspaceHost } from '@tesselwick/workspace/lib/host.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { ChatRecords } from '@tesselwick/workspace/lib/records/write/chat-records.ts'
import { publisher } from '../../base/publisher.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { chatGrants } from '../../permissions/grants/chat-grants.ts'
import { answerAsk } from './answer-asks.ts'
import { startAskDriver } from './ask-driver.ts'
import { noActor, notesOf, recordedWakes } from './asks.fixture.ts'
import { ChatAsks } from './chat-asks.ts'

// One run of the app. With a number, it raises a card, answers it, and is killed after that many further writes. Without a number, it only
// starts and reports the state.

const [root, device, killAfter] = process.argv.slice(2) as [string, DeviceId, string | undefined]
/**
 * Fixed, so that a second run finds the chat of the first.
 */
const chat = ChatIdSchema.parse('a-chat')
const chatsDir = path.join(root, 'workspace/.tesselwick/chats')
const turns = path.join(root, 'turns')
mkdirSync(path.join(root, 'machine'), { recursive: true })
mkdirSync(chatsDir, { recursive: true })
setWorkspaceConfig({
  chatsDir,
  rootDir: path.join(root, 'workspace'),
  userDataDir: path.join(root, 'data'),
  workspaceDbFile: path.join(root, 'machine/workspace.db'),
  workspaceMachineDir: path.join(root, 'machine'),
} as WorkspaceConfig)
installWorkspaceHost({ publisher })
/**
 * Errors are gathered and printed, so that the test can compare them with an empty list.
 */
const errors: unknown[] = []
const report = (error: unknown) => void errors.push(error)
const records = new ChatRecords({ app: '2.0.0', device, dirOf: (id) => path.join(chatsDir, id), onError: report })
const asks = new ChatAsks(records)
await loadChatIndex()

/**
 * Infinity minus one is still Infinity, so the countdown can't reach zero until a number is set.
 */
let left = Infinity
const written = () => {
  // SIGKILL can't be caught, so no cleanup runs. Callers count after their write is done: with 3,
  // the third write is on disk when the process dies.
  if (--left === 0) process.kill(process.pid, 'SIGKILL')
}

if (killAfter) {
  const sessionId = StoreId.newSessionId()
  await records.startSession(chat, { id: sessionId, createdAt: new Date() })
  addChat(chat, sessionId)
  await countWrites()
}
/**
 * The line is appended before it is counted, so a kill at this point still leaves the turn in the
 * file. appendFileSync isn't patched, hence the explicit call.
 */
const wakes = recordedWakes(records, () => {
  appendFileSync(turns, 'turn\n')
  written()
})
const driver = startAskDriver(noActor, { asks, report, wakes })
await driver.launched
if (killAfter) {
  const sessionId = (await records.read(chat)).chat.sessions[0].id
  const ask = await asks.recordAsk({ asker: { chatId: chat, sessionId }, kind: 'folder', target: path.join(root, 'Reports') })
  left = Number(killAfter)
  await answerAsk(driver, chat, ask, 'always')
}
const stagesNow = async () =>
  (await asks.chatAskStates(chat)).map(({ ask }) => (ask.stage.is === 'closed' ? `closed ${ask.stage.woken}` : ask.stage.is))
// A pass starts a look, which ends with another pass.
const until = Date.now() + 5000
// An ask is finished when it is closed and its wake is recorded. After five seconds the loop gives
// up and the stages are reported as they stand.
for (; (await stagesNow()).some((stage) => stage !== 'closed true') && Date.now() < until; await wait(20)) await driver.driveAsks(chat)
const stages = await stagesNow()
const notes = await notesOf(records, chat)
// Written synchronously, because process.exit doesn't wait for pending output.
writeSync(1, JSON.stringify({ errors: errors.map(String), grants: chatGrants(chat).length, notes: notes.length, stages }))
process.exit(0)

/** Every record is written by one of these two functions. */
async function countWrites() {
  // Node doesn't export the class of file handles, so one is opened just to reach the prototype
  // that they all share.
  const handle = await fs.open(path.join(root, 'any'), 'w')
  const files = Object.getPrototypeOf(handle) as { write: (...given: unknown[]) => Promise<unknown> }
  await handle.close()
  // The originals must be held before they are replaced, or the wrappers would call themselves.
  const { rename } = fs
  const { write } = files
  // A function and not an arrow, since the original needs the handle as its this.
  files.write = async function (...given) {
    const answer = await write.apply(this, given)
    written()
    return answer
  }
  fs.rename = async (from, to) => {
    await rename(from, to)
    written()
  }
  // Without this, modules that import rename by name would keep the uncounted original.
  syncBuiltinESMExports()
}
