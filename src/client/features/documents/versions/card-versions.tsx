import { useContext } from 'react'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useLiveChat } from '../../../common/files/use-host-paths.ts'
import { WindowContext } from '../../../common/tabs/context.ts'
import { useFileVersions } from './use-file-versions.ts'
import { VersionTag } from './version-marks.tsx'
import { VersionsPopover } from './versions-popover.tsx'

type CardVersionsProps = {
  chatId?: string
  /** The path of what the card shows, which is the file or a copy of it. */
  hostPath?: string
  number: number
}

/** Shows on a card which version of the file its reply handed over, and leads to the others. */
export function CardVersions({ chatId, hostPath, number }: CardVersionsProps) {
  const live = useLiveChat()
  const chat = ChatIdSchema.safeParse(live ?? chatId).data
  const isInWindow = useContext(WindowContext) !== null
  if (!chat || hostPath === undefined || !isInWindow) return <VersionTag number={number} />
  return <VersionsOfCard chatId={chat} hostPath={hostPath} number={number} />
}

function VersionsOfCard({ chatId, hostPath, number }: { chatId: ChatId; hostPath: string; number: number }) {
  const window = useContext(WindowContext)
  const { data: history } = useFileVersions(chatId, hostPath)
  if (!history) return <VersionTag number={number} />
  return (
    <VersionsPopover
      chatId={chatId}
      history={history}
      onOpen={(file, copy) => window?.openPath(copy ?? file, { group: chatId })}
      path={hostPath}
    >
      <button
        aria-label={`Version ${number}, show all`}
        className="grid h-6 place-items-center rounded-sm px-1 hover:bg-accent data-[state=open]:bg-accent"
        type="button"
      >
        <VersionTag number={number} />
      </button>
    </VersionsPopover>
  )
}
