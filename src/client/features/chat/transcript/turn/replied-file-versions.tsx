import { createContext, useContext, type ReactNode } from 'react'
import { cardFileVersions } from '@tesselwick/workspace/lib/transcript/card-file-versions.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { CardFileVersionsContext } from '../../../documents/cards/index.ts'
import { createMessagesReader } from '../notes/read-messages.ts'

type Versions = ReturnType<typeof cardFileVersions>
const NONE: Versions = new Map()
const NO_CARDS = new Map()

/** The versions of the files that each reply in a transcript handed over. */
export const RepliedFileVersionsContext = createContext<Versions>(NONE)

export const createFileVersionsReader = () =>
  createMessagesReader<Versions>(({ parts }) => parts.some(({ type }) => type === 'data-fileVersions'), cardFileVersions)

type RepliedFileVersionsProps = { children: ReactNode; replies: readonly Pick<TranscriptMessage, 'id'>[] }

/** Gives the cards in a turn the versions of its files, which are recorded with the turn's last reply. */
export function RepliedFileVersions({ children, replies }: RepliedFileVersionsProps) {
  const versions = useContext(RepliedFileVersionsContext)
  const last = replies.findLast(({ id }) => versions.has(id))
  return <CardFileVersionsContext value={(last && versions.get(last.id)) ?? NO_CARDS}>{children}</CardFileVersionsContext>
}
