import { useMutation } from '@tanstack/react-query'
import { findSecrets } from '@tesselwick/shared/secrets.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useImperativeHandle, useState, useSyncExternalStore, type Ref } from 'react'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { appNeedOf } from '../../apps/page/needs.ts'
import { useWorkspaceApps } from '../../apps/use-apps.ts'
import type { ComposerBox } from '../composer/composer-box.ts'
import { ReplyNote, ReplyNoteButton } from '../transcript/composer-dock/index.ts'
import { useOpenAsks } from '../transcript/permission-asks/index.ts'

export type KeyInReplyHandle = { refusesSend: () => boolean }
type KeyInReplyProps = { box: ComposerBox; chatId: ChatId; ref?: Ref<KeyInReplyHandle> }

/** Many apps have keys without a mark of their own: a long word of letters and digits, perhaps with a server's name, or a UUID. */
const PLAIN_KEY = /^(?=\D*\d)(?=[^a-z]*[a-z])(?:[a-z\d]{20,}(?:-[a-z\d]+)?|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/i

/**
 * While a card asks for an app's key, the keyboard is still in the reply box. A reply that is nothing but a key is therefore not sent to the
 * model, but offered to the app.
 */
export function KeyInReply(props: KeyInReplyProps) {
  const asked = useOpenAsks(props.chatId).flatMap((ask) => (ask.kind === 'sign-in' && !ask.answered ? ask.apps : []))
  return asked.length > 0 && <KeyForApps {...props} asked={asked.map(({ slug }) => slug)} />
}

function KeyForApps({ asked, box, chatId, ref }: KeyInReplyProps & { asked: readonly string[] }) {
  const apps = useWorkspaceApps()?.filter((app) => asked.includes(app.slug) && appNeedOf(app) === 'key') ?? []
  /** How often the person tried to send a key, and the apps as they were then. The key goes only to the address that the card showed. */
  const [refused, setRefused] = useState({ count: 0, apps })
  const hasWords = useSyncExternalStore(box.subscribe, () => box.shown().hasWords)
  const keyInBox = () => {
    const words = box.words().trim()
    return isKey(words) && !box.shown().items.length ? words : undefined
  }
  const saving = useMutation(
    rpcClient.apps.saveKey.mutationOptions({
      onSuccess: (_, { value }) => keyInBox() === value && box.clear(),
      onError: (cause) => toast.error('Couldn’t use this key', { cause, description: reasonOf(cause) }),
    }),
  )
  useImperativeHandle(ref, () => ({
    refusesSend: () => {
      const refuses = apps.length > 0 && keyInBox() !== undefined
      setRefused({ count: refuses ? refused.count + 1 : 0, apps })
      return refuses
    },
  }))
  const give = ({ credentialOrigin: origin, slug }: (typeof apps)[number]) => {
    const value = keyInBox()
    if (value === undefined) return setRefused({ count: 0, apps })
    return saving.mutate({ chatId, origin, slug, value })
  }
  if (!refused.count || !hasWords) return null
  const asking = refused.apps.filter(({ slug }) => apps.some((app) => app.slug === slug))
  return asking.map((app) => (
    <ReplyNote
      action={
        <ReplyNoteButton disabled={saving.isPending} onClick={() => give(app)}>
          {saving.isPending ? 'Testing' : 'Use it'}
        </ReplyNoteButton>
      }
      data-slot="key-in-reply"
      key={app.slug}
      nudge={refused.count}
      tone="warn"
    >
      Use it as the key for {app.name}?
    </ReplyNote>
  ))
}

function isKey(words: string): boolean {
  const [secret] = findSecrets(words)
  return (secret?.start === 0 && secret.end === words.length) || PLAIN_KEY.test(words)
}
