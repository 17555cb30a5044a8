/*
 * Leads the person through the system's permission for notifications and a test they have to
 * click. The reducer holds the one state of the flow; the words, the icon, the footer's button and
 * the control in the row all follow from it. `allow` sends the events of the normal path, and a
 * focus listener picks up a change made in the system's settings after a refusal.
 */
import { useQuery } from '@tanstack/react-query'
import { Bell, BellOff, BellRing } from 'lucide-react'
import { useEffect, useReducer, type ReactNode } from 'react'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { SetupFooter, type SetupFooterProps } from '../../frame/setup-footer.tsx'
import type { SetupStepProps } from '../../frame/setup-screen.tsx'
import { SetupRow, SetupRowButton } from '../../pieces/setup-row.tsx'
import { SetupPage } from '../../setup-page.tsx'
import { NotificationPreview } from './notification-preview.tsx'
import { notificationsStep, type NotificationsState } from './notifications-step.ts'

/**
 * `muted` is left out for the states that aren't a refusal.
 */
type Words = { icon: ReactNode; title: string; line: string; muted?: boolean }
/**
 * A record over all states, so a new state doesn't compile until it has its words. The same goes
 * for `NEXT`.
 */
const WORDS: Record<NotificationsState, Words> = {
  ask: { icon: <Bell />, title: 'Notifications', line: 'When a chat is done, or waits for you' },
  asking: { icon: <Bell />, title: 'Notifications', line: 'Your system asks whether Tesselwick may show them' },
  sent: { icon: <BellRing />, title: 'Click the notification', line: 'It’s on your screen now' },
  allowed: { icon: <Bell />, title: 'Notifications are on', line: 'You’ll hear from Tesselwick when a chat is done' },
  off: { icon: <BellOff />, title: 'Notifications are off', line: 'You can turn them on in your system’s settings', muted: true },
  blocked: {
    icon: <BellOff />,
    title: 'Your system doesn’t allow notifications',
    line: 'Its settings may let you turn them on',
    muted: true,
  },
}
/**
 * While the question is open there is no next button, and the footer offers "Not now" instead.
 * 'primary' is kept for success; an unclicked test or a refusal gets the quiet one.
 */
const NEXT: Record<NotificationsState, SetupFooterProps['next']> = {
  ask: 'none',
  asking: 'none',
  sent: 'quiet',
  allowed: 'primary',
  off: 'quiet',
  blocked: 'quiet',
}

/** Asks for permission to send notifications, and sends a test. */
export function NotificationsStep({ hold, onBack, onContinue }: Pick<SetupStepProps, 'hold' | 'onBack' | 'onContinue'>) {
  const [state, send] = useReducer(notificationsStep, 'ask')
  const isRefused = state === 'off' || state === 'blocked'
  // Asked after a refusal, when the button to the settings matters. Until the answer is there it
  // counts as false, so the button doesn't show.
  const hasSettings = useQuery(rpcClient.notifications.hasSettings.queryOptions({ enabled: isRefused })).data ?? false

  // The person may have turned notifications on in the system's settings.
  useEffect(() => {
    // Leaving 'off' or 'blocked' runs the cleanup below, so the listener is gone once
    // notifications are on.
    if (!isRefused) return undefined
    const look = async () => {
      // Any other status leaves the refusal as it is, and the next focus asks again.
      if ((await rpcClient.notifications.status.call()) === 'allowed') send({ type: 'turnedOn' })
    }
    const onFocus = () => void look().catch(() => {}) // Without an answer, nothing changes.
    addEventListener('focus', onFocus)
    // Needs the same function that was added, or the listener would stay.
    return () => removeEventListener('focus', onFocus)
  }, [isRefused])

  async function allow() {
    // The answer changes the facts that decide whether this step is shown.
    hold()
    // Has to come before the request: the reducer accepts an answer in 'asking' and ignores it in
    // 'ask'. It also disables the button, which prevents a second request.
    send({ type: 'allow' })
    try {
      const { error, granted } = await rpcClient.notifications.request.call()
      // An error without a grant means 'blocked'; no grant and no error means 'off'. With a grant
      // the reducer goes to 'sent' and doesn't look at `blocked`.
      send({ type: 'answered', granted, blocked: error !== undefined })
      // Waits for the outcome of the test. Any answer but 'clicked' leaves the state at 'sent',
      // where the person can still continue.
      if (granted && (await rpcClient.notifications.testInSetup.call()).answer === 'clicked') send({ type: 'clicked' })
    } catch (cause) {
      // A failed request ends in 'blocked', so the page doesn't stay in 'asking'. If the test
      // fails, the state is already 'sent' and the reducer ignores this event.
      send({ type: 'answered', granted: false, blocked: true })
      toast.error('Couldn’t turn on notifications', { cause })
    }
  }

  const { icon, line, muted, title } = WORDS[state]
  // Decides both the "Not now" link and the button in the row, so the two go away together.
  const isAsked = state === 'ask' || state === 'asking'
  return (
    <SetupPage
      align="center"
      footer={
        <SetupFooter
          next={NEXT[state]}
          onBack={onBack}
          onContinue={onContinue}
          skip={isAsked ? { label: 'Not now', onClick: onContinue } : undefined}
        />
      }
      hero={<NotificationPreview />}
      subtitle="Tesselwick can tell you when a task is done or needs you, while you do something else."
      title="Let it work, and hear when it’s done"
    >
      <div aria-live="polite" className="flex flex-col">
        <SetupRow
          end={
            isAsked ? (
              <SetupRowButton disabled={state === 'asking'} isLarge onClick={() => void allow()} primary>
                Turn on
              </SetupRowButton>
            ) : (
              hasSettings && <SetupRowButton onClick={() => void rpcClient.notifications.openSettings.call()}>Open settings</SetupRowButton>
            )
          }
          icon={icon}
          line={line}
          muted={muted}
          title={title}
        />
      </div>
    </SetupPage>
  )
}
