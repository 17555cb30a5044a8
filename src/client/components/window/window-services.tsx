import { useQuery } from '@tanstack/react-query'
import { useMemo, type ReactNode } from 'react'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { createHostPathReads, HostPathsContext } from '../../hooks/use-host-paths.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { useModelCatalog } from '../add-provider/connections.ts'
import { ComposerServicesContext, type ComposerServices } from '../composer/composer-services.ts'
import { ChatScreenServicesContext, type ChatScreenServices } from '../transcript/chat-screen/index.ts'
import { TranscriptServicesContext, type TranscriptServices } from '../transcript/contexts.ts'

const hostPaths = createHostPathReads(({ filePaths, id }) =>
  rpcClient.workspace.chats.files.hostPaths.call({ chatId: ChatIdSchema.safeParse(id).data ?? WINDOW_ID, filePaths }),
)

const composerServices: ComposerServices = {
  async chooseFolder() {
    const chosen = await rpcClient.utils.showFolderPicker.call({ buttonLabel: 'Add', message: 'Choose a folder for your message' })
    return chosen?.path
  },
}

const useNextSteps = (chatId: ChatId): readonly string[] | undefined =>
  useQuery(liveOptions(rpcClient.workspace.chats.nextMessage.live)({ input: { id: chatId } })).data
const chatScreenServices: ChatScreenServices = { nextSteps: useNextSteps }

/** What the window's screens ask of the main process through contexts, so that each of them can be drawn without it. */
export function WindowServices({ children }: { children: ReactNode }) {
  const models = useModelCatalog()?.models
  const transcriptServices = useMemo(
    (): TranscriptServices => ({
      modelName: (id) => models?.find(({ canonicalId, uri }) => uri === id || canonicalId === id)?.name.trim() ?? id,
    }),
    [models],
  )
  return (
    <HostPathsContext value={hostPaths}>
      <ComposerServicesContext value={composerServices}>
        <ChatScreenServicesContext value={chatScreenServices}>
          <TranscriptServicesContext value={transcriptServices}>{children}</TranscriptServicesContext>
        </ChatScreenServicesContext>
      </ComposerServicesContext>
    </HostPathsContext>
  )
}
