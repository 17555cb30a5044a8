import type { SettingRecord } from '../format/record-schemas.ts'
import { isLater, type LinePlace } from '../format/line-place.ts'
import type { FoldedSettings } from './folded-chat.ts'

/** The settings made on one session, the newest of each standing. */
export class SessionSettings {
  readonly #newest = new Map<SettingRecord['field'], { record: SettingRecord; place: LinePlace }>()
  #appTitle: { text: string; place: LinePlace } | undefined

  /** Answers whether the record changed anything. */
  add(record: SettingRecord, place: LinePlace): boolean {
    const isAppTitle = record.field === 'title' && record.value.auto && (!this.#appTitle || isLater(place, this.#appTitle.place))
    if (isAppTitle) this.#appTitle = { text: record.value.text, place }
    const standing = this.#newest.get(record.field)
    const stands = !standing || isLater(place, standing.place)
    if (stands) this.#newest.set(record.field, { record, place })
    return stands || isAppTitle
  }

  /** The newest title that the app gave, whatever the person called the session since. */
  get appTitle(): string | undefined {
    return this.#appTitle?.text
  }

  folded(): FoldedSettings {
    const settings = Array.from(this.#newest, ([field, { record }]) => [field, { value: record.value, at: record.at }])
    return Object.fromEntries(settings) as FoldedSettings
  }
}
