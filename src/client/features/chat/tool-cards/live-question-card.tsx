import { useQuery } from '@tanstack/react-query'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ToolCardProps } from '../../../common/chats/contexts.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { ToolChoose } from './cards/other-cards.tsx'

/** The agent's questions, also with answers from other computers that haven't reached the agent. */
export function LiveQuestionCard(props: ToolCardProps) {
  const chat = ChatIdSchema.safeParse(props.chatId).data
  return chat ? <ChatQuestion {...props} chatId={chat} /> : <ToolChoose {...props} />
}

function ChatQuestion(props: ToolCardProps & { chatId: ChatId }) {
  const { data } = useQuery(liveOptions(rpcClient.workspace.asks.live.given)({ input: { id: props.chatId } }))
  return <ToolChoose {...props} given={data?.filter(({ partId }) => partId === props.part.metadata.id)} />
}
