/*
 * Defines the screens at `/chats` and `/chats/$id`, and builds their addresses. The first tells a
 * draft from the plain list by a search parameter, the second sorts its id by the schema that
 * accepts it.
 */
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { pathOf, withSearch } from './address.ts'
import { screenKind } from './screen-kind.ts'

/** The chat list, or a new chat with its draft. */
export const inbox = screenKind({
  path: '/chats',
  read({ search }): { kind: 'inbox'; draft?: string } {
    const draft = search.get('draft')
    return { kind: 'inbox', ...(draft ? { draft } : {}) }
  },
  identityOf({ search }) {
    const draft = search.get('draft')
    // Without a draft, or with an empty one, there is no identity, so several tabs can show the
    // list.
    return draft ? `draft:${draft}` : undefined
  },
  identifying: ['draft'],
})

type ChatScreen =
  | { kind: 'chat'; chat: ChatId }
  | { kind: 'chatOfSession'; session: SessionId }
  /** A link contained this instead of an id. */
  | { kind: 'chatLink'; segment: string }

export const chat = screenKind({
  path: '/chats/$id',
  // Never fails: an id that neither schema accepts is kept as the text of a link.
  read({ parameters: { id } }): ChatScreen {
    const named = ChatIdSchema.safeParse(id)
    if (named.success) return { kind: 'chat', chat: named.data }
    const session = StoreId.SessionSchema.safeParse(id)
    return session.success ? { kind: 'chatOfSession', session: session.data } : { kind: 'chatLink', segment: id }
  },
  // Takes the id as it was given, so a `chatLink` has an identity, too.
  identityOf: ({ parameters }) => `chat:${parameters.id}`,
})

export const INBOX_HREF = inbox.path
export const chatHref = (id: string) => pathOf(chat.path, { id })
export const draftHref = (draft: string) => withSearch(inbox.path, { draft })
