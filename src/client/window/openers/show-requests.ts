import { projectOfLink } from '@tesselwick/shared/project-names.ts'
import { fileHref, folderHref, INBOX_HREF } from '../../../shared/screen-routes.ts'
import type { ShowRequest } from '../../../shared/window-requests.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import type { AppTabs } from '../../common/tabs/app-tabs/app-tabs.ts'
import { beginDraft } from '../../common/tabs/openers/begin-draft.ts'
import type { Openers } from '../../common/tabs/openers/openers.ts'
import { isPersonTyping } from '../../kit/keyboard-focus/person-writes.ts'
import { toast } from '../../kit/ui/toast/index.ts'
import { answer, type RequestHandlers } from './window-requests.ts'

export function showRequests(asks: readonly ShowRequest[], openers: Openers, appTabs: AppTabs): void {
  for (const ask of asks) answer(handlersOf(openers, appTabs), ask)
}

/** Any program can ask for something while the person is in the middle of a sentence, which would then go there. */
const behindTyping = () => (isPersonTyping() ? { newTab: true, behind: true } : {})

const handlersOf = ({ openScreen }: Openers, { showOrOpen }: AppTabs): RequestHandlers => ({
  newChat: () => openScreen(INBOX_HREF),
  newChatFromLink(words, named) {
    const begin = (projectId?: string) =>
      openScreen(words || projectId !== undefined ? beginDraft({ isFromLink: words !== '', projectId, words }) : INBOX_HREF, behindTyping())
    if (named === undefined) return begin()
    // If the project no longer exists, keep the text anyway.
    rpcClient.workspace.projects.list.call().then(
      (projects) => begin(projectOfLink(projects, named)?.id),
      () => begin(),
    )
  },
  // Each file gets a tab of its own, since the person may open several at once. It doesn't matter what the chat on screen can reach.
  openFile: (hostPath) => (isPersonTyping() ? openScreen(fileHref(hostPath), behindTyping()) : showOrOpen(fileHref(hostPath))),
  openScreen: (href) => openScreen(href, behindTyping()),
  missingFile: (name, folder) =>
    void toast(`“${name}” isn’t there`, {
      description: 'It may have been moved, renamed or deleted.',
      ...(folder === undefined ? {} : { action: { label: 'Show its folder', onClick: () => openScreen(folderHref(folder)) } }),
    }),
  say: ({ description, title }) => void toast(title, { description }),
})
