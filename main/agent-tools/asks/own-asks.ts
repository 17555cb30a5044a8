import { AskRecordSchema, type AskRecord } from '@tesselwick/workspace/lib/agent-tools/asks/ask-record.ts'
import type { AskRecords } from '@tesselwick/workspace/lib/agent-tools/asks/ask-state.ts'
import { readJsonRecordSync, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import { rmSync } from '../../base/files/own-data.ts'
import { formerDevices, notedHere } from '../../base/noted-here.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'

const NotedSchema = z.object({ chat: ChatIdSchema, ask: AskRecordSchema })
type Noted = z.infer<typeof NotedSchema>

/** Mirrors the files. */
const noted = new Map<string, Map<string, Noted>>()

/**
 * This computer's unfinished asks, exactly as it raised them. The chats' records hold them too, but every computer that shares the
 * workspace can write there. So for what is asked, who waits and how far it came, only these notes count.
 */
export class OwnAsks {
  readonly #device: DeviceId

  constructor(device: DeviceId) {
    this.#device = device
  }

  get #file() {
    return notedHere('asks.json', this.#device)
  }

  #all(): Map<string, Noted> {
    const known = noted.get(this.#file)
    if (known) return known
    const read = readJsonRecordSync(this.#file)
    // An unreadable file would take no new ask. The person can still answer the asks that were in it.
    if (read.kind === 'unreadable') rmSync(this.#file, { force: true })
    const entries = Object.entries(read.kind === 'read' ? read.record : {})
    const all = new Map(
      entries.flatMap(([id, value]) => {
        const { data } = NotedSchema.safeParse(value)
        return data ? [[id, data] as const] : []
      }),
    )
    noted.set(this.#file, all)
    return all
  }

  /** The asks under this app's former device ids. */
  former(): { asks: OwnAsks; device: DeviceId; noted: Noted[] }[] {
    return formerDevices(getWorkspaceConfig().workspaceMachineDir, this.#device).flatMap((device) => {
      const asks = new OwnAsks(device)
      const all = asks.all()
      return all.length ? [{ asks, device, noted: all }] : []
    })
  }

  all(): Noted[] {
    return Array.from(this.#all().values())
  }

  of(chatId: ChatId, askId: string): AskRecord | undefined {
    const own = this.#all().get(askId)
    return own?.chat === chatId ? own.ask : undefined
  }

  async note(chatId: ChatId, ask: AskRecord): Promise<void> {
    const own = { chat: chatId, ask }
    const all = this.#all()
    await updateJsonRecord(this.#file, () => ({ [ask.id]: own }))
    all.set(ask.id, own)
  }

  async forget(picks: (chatId: string, askId: string) => boolean): Promise<void> {
    const all = this.#all()
    const gone = Array.from(all).flatMap(([id, { chat }]) => (picks(chat, id) ? id : []))
    if (!gone.length) return
    await updateJsonRecord(this.#file, () => Object.fromEntries(gone.map((id) => [id, undefined])))
    for (const id of gone) all.delete(id)
  }

  /**
   * Returns a chat's records with this computer's asks replaced by its notes. An ask without a note, whether from an earlier build or
   * written by somebody else, becomes a card that nobody has answered.
   */
  over(chatId: ChatId, records: AskRecords): AskRecords {
    const unnoted = new Set<string>()
    const asks = records.asks.map((ask) => {
      const known = ask.device === this.#device ? this.of(chatId, ask.id) : ask
      if (!known && ask.stage.is !== 'closed') unnoted.add(ask.id)
      return known ?? unanswered(ask)
    })
    return { ...records, asks, answers: records.answers.filter(({ ask, given }) => given.kind === 'stopped' || !unnoted.has(ask)) }
  }
}

export function unanswered(ask: AskRecord): AskRecord {
  if (ask.stage.is === 'closed') return ask
  const { failed: _failed, ...rest } = ask
  const asked = { ...rest, stage: { is: 'open' as const } }
  if (asked.kind !== 'question') return asked
  const { held: _held, ...question } = asked
  return question
}
