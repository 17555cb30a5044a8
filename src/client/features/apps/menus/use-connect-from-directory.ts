/*
 * Starts the setup of a directory service and decides from the server's answer where the person
 * goes next: to the app's page, to a notice, or to a draft that asks an agent. `useAskInDraft`
 * supplies that last path and also serves other screens.
 */
import { appMentionToken } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { useMutation } from '@tanstack/react-query'
import type { CatalogMark } from '../../../../shared/apps/categories.ts'
import { appHref } from '../../../../shared/screen-routes.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { useWindow } from '../../../common/tabs/context.ts'
import { beginDraft } from '../../../common/tabs/openers/begin-draft.ts'

/** Returns a function that puts text into a draft, for the person to send. */
export function useAskInDraft(): (words: string) => void {
  // The window's own `ask` takes precedence. Without one, the words go into a new draft.
  const { ask, openScreen } = useWindow()
  return ask ?? ((words) => openScreen(beginDraft({ words })))
}

/** Connects a service of the directory. If the directory knows how, this opens the app's own page. Otherwise it asks the agent. */
export function useConnectFromDirectory() {
  const { openScreen } = useWindow()
  const ask = useAskInDraft()
  const { isPending, mutate } = useMutation(rpcClient.apps.setUp.mutationOptions())
  // `another` isn't sent to the server. It only changes the wording of the request to the agent.
  const connect = ({ name, slug }: Pick<CatalogMark, 'name' | 'slug'>, { another = false } = {}) =>
    mutate(
      { slug },
      {
        onError: (cause) => void toast.error(`Couldn’t set up ${name}`, { cause, description: reasonOf(cause) }),
        onSuccess(answer) {
          // Uses the slug from the answer, because the app's slug can differ from the directory's.
          if (answer.kind === 'set-up') return openScreen(appHref(answer.slug))
          if (answer.kind === 'only-one')
            return void toast.info(`Only one ${name} account is possible`, {
              description: `Tesselwick’s browser can be signed in to one account of ${name} at a time. To use another one, sign out on its site first.`,
            })
          // Reached for every other kind of answer, so a new kind would also end up as a request
          // to the agent.
          const mention = appMentionToken(name, slug)
          return ask(another ? `Connect another ${mention} account` : `Connect ${mention}`)
        },
      },
    )
  return { connect, isConnecting: isPending }
}
