import { useAtom } from 'jotai'
import { ThumbsDown, ThumbsUp, X, type LucideIcon } from 'lucide-react'
import { keptAtom } from '../../../common/base/kept-state.ts'
import { openReportDialog } from '../../../common/problem-reports/open.ts'
import { feedbackReport } from '../../../common/problem-reports/requests.ts'
import { IconButton } from '../../../kit/ui/icon-button.tsx'

/** The chats whose rating card was answered or dismissed. There are few, because a card appears only every few weeks. */
const ratedChatsAtom = keptAtom<readonly string[]>('layout', 'rated-chats.v1', [])

/** Asks how a chat went. An answer starts feedback about the chat, which the person may send or discard. */
export function RatingCard({ chatId }: { chatId: string }) {
  const [rated, setRated] = useAtom(ratedChatsAtom)
  if (rated.includes(chatId)) return null
  const putAway = () => setRated((chats) => [...chats, chatId])
  const answer = (label: string, icon: LucideIcon, tag: string) => (
    <IconButton
      className="size-7 p-0 text-muted-foreground"
      icon={icon}
      onClick={() => openReportDialog(feedbackReport({ chatId, surface: 'rating-card', tag, onSent: putAway }))}
      tooltip={label}
    />
  )
  return (
    <div
      aria-label="How did this chat go?"
      className="mt-1 flex w-fit items-center gap-0.5 rounded-lg bg-card py-1 pr-1 pl-3 text-sm shadow-sm select-none"
      role="group"
    >
      <span className="pr-2 text-soft-foreground">How did this chat go?</span>
      {answer('It went well', ThumbsUp, 'went-well')}
      {answer('It could be better', ThumbsDown, 'could-be-better')}
      <IconButton className="size-7 p-0 text-muted-foreground" icon={X} onClick={putAway} tooltip="Don’t answer" />
    </div>
  )
}
