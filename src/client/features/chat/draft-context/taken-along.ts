import { tesselwickUrlOf } from '@tesselwick/shared/app-links.ts'
import type { SentChip, ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { atom, getDefaultStore } from 'jotai'
import { z } from 'zod'
import { DraftContextSchema, type DraftContext } from '../../../../shared/drafts.ts'
import { fileOfTabGroup } from '../../../../shared/tab-groups.ts'
import { keptMembersAtom } from '../../../common/base/kept-state.ts'
import { lineKeyOf, pathKeyOf } from './context-lines.ts'

const TakenAlongSchema = z.object({
  /** What will be sent with the next message. */
  lines: z.array(DraftContextSchema).readonly(),
  /** The keys of what was sent with earlier messages. It isn't offered again. */
  sent: z.array(z.string()).readonly(),
})
type TakenAlong = z.infer<typeof TakenAlongSchema>
export const NOTHING_TAKEN: TakenAlong = { lines: [], sent: [] }

/** The pages and screens behind a chat's small window that the person added to its next message. Files are attached to the text instead. */
export const takenAlongAtom = keptMembersAtom<Readonly<Record<string, TakenAlong>>>({
  key: 'taken-along.v1',
  fileOf: fileOfTabGroup,
  join: (members) =>
    Object.fromEntries(
      members.entries().flatMap(([chat, kept]) => {
        const taken = TakenAlongSchema.safeParse(kept).data
        return taken ? [[chat, taken]] : []
      }),
    ),
  split: (chats) => new Map(Object.entries(chats)),
})

/** Changes what will be sent with a chat's next message. */
export const takeAlongAtom = atom(null, (_get, set, chat: string, change: (lines: readonly DraftContext[]) => readonly DraftContext[]) =>
  set(takenAlongAtom, ({ [chat]: taken = NOTHING_TAKEN, ...others }) => ({ ...others, [chat]: { ...taken, lines: change(taken.lines) } })),
)

/** Call this after a message was sent. What was added since then stays for the next one. */
export function settleTakenAlong(chat: string, { attached = [] }: Pick<ViewContext, 'attached'>, store = getDefaultStore()): void {
  const gone = new Set(attached.flatMap(keyOfChip))
  if (!gone.size) return
  store.set(takenAlongAtom, ({ [chat]: { lines, sent } = NOTHING_TAKEN, ...others }) => ({
    ...others,
    [chat]: { lines: lines.filter((line) => !gone.has(lineKeyOf(line))), sent: [...gone.union(new Set(sent))] },
  }))
}

function keyOfChip(chip: SentChip): string | string[] {
  if (chip.kind === 'paths') return chip.items.map(({ path }) => pathKeyOf(path))
  const url = chip.kind === 'page' ? chip.url : chip.kind === 'screen' ? tesselwickUrlOf(chip.url) : undefined
  return url === undefined ? [] : lineKeyOf({ kind: 'link', url })
}
