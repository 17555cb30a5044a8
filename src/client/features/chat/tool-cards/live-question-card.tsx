/*
 * Adds answers from a live query to the agent's questions. The card takes those that belong to its
 * own part, and `OvertakenAnswers` takes those for the given questions that have no `awaits`.
 */
import { useQuery } from '@tanstack/react-query'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ToolCardProps } from '../../../common/chats/contexts.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { otherAnswerLine, ToolChoose } from './cards/other-cards.tsx'

/** The agent's questions, also with answers from other computers that haven't reached the agent. */
export function LiveQuestionCard(props: ToolCardProps) {
  // `safeParse` gives undefined for a missing or malformed id and doesn't throw. The query is in a
  // component of its own because a hook can't be called conditionally.
  const chat = ChatIdSchema.safeParse(props.chatId).data
  return chat ? <ChatQuestion {...props} chatId={chat} /> : <ToolChoose {...props} />
}

const givenOptions = (id: ChatId) => liveOptions(rpcClient.workspace.asks.live.given)({ input: { id } })

function ChatQuestion(props: ToolCardProps & { chatId: ChatId }) {
  // `given` is undefined until the data arrives, and an empty list if no answer matches.
  const { data } = useQuery(givenOptions(props.chatId))
  return <ToolChoose {...props} given={data?.filter(({ partId }) => partId === props.part.metadata.id)} />
}

/** The answers to these questions that came after another one. */
export function OvertakenAnswers({ chatId, questions }: { chatId: ChatId; questions: readonly string[] }) {
  const { data = [] } = useQuery(givenOptions(chatId))
  return data
    .filter(({ awaits, partId }) => awaits === undefined && questions.includes(partId))
    .map((answer, index) => (
      <p className="pt-0.5 pl-7 text-sm text-pretty" key={index}>
        {otherAnswerLine(answer)}
      </p>
    ))
}
