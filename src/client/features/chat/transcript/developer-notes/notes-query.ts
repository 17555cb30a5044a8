/*
 * Gives components the notes and their bodies from one of two sources: the server, or exported
 * records if the context provides them. With records, both queries are disabled and nothing is
 * requested.
 */
import { useQuery } from '@tanstack/react-query'
import { useContext } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DeveloperNote, DeveloperNoteBody } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import { TranscriptRecordsContext } from '../records-context.ts'

/**
 * One shared array, so that the result keeps its identity between renders while there are no
 * notes.
 */
const NO_NOTES: readonly DeveloperNote[] = []
const NO_BODIES = new Map<string, DeveloperNoteBody>()

/** Everything that a session's model was told, read live or from exported records. */
export function useDeveloperNotes(chatId: ChatId, sessionId: SessionId): readonly DeveloperNote[] {
  const records = useContext(TranscriptRecordsContext)
  const { developerNotes } = rpcClient.workspace.message.live
  const live = useQuery(liveOptions(developerNotes)({ input: { id: chatId, sessionId }, enabled: records === undefined }))
  // Records without notes give an empty list and don't fall back to the server.
  return (records ? records.developerNotes?.notes : live.data) ?? NO_NOTES
}

/** The content of one note's card. It is loaded for each card, and dropped when the card closes. */
export function useDeveloperNoteBody(chatId: ChatId, note: string, sessionId: SessionId): DeveloperNoteBody | null | undefined {
  const records = useContext(TranscriptRecordsContext)
  const bodies = records ? (records.developerNotes?.bodies ?? NO_BODIES) : 'asked'
  const { data } = useQuery({
    ...rpcClient.workspace.message.developerNoteBody.queryOptions({ input: { id: chatId, note: note as PartId, sessionId } }),
    enabled: bodies === 'asked',
    gcTime: 0,
  })
  // Undefined means that the server's answer isn't there yet. Records answer at once, with null
  // for a note whose body they don't contain.
  return bodies === 'asked' ? data : (bodies.get(note) ?? null)
}
