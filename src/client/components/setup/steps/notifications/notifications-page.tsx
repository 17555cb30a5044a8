/*
 * Shows a preview of notifications between a title and a footer that leads back or on. It asks for
 * no permission and saves nothing itself; both ways out are the callbacks it was given.
 */
import type { SetupStepProps } from '../../frame/setup-screen.tsx'
import { SetupFooter } from '../../frame/setup-footer.tsx'
import { SetupPage } from '../../setup-page.tsx'
import { NotificationPreview } from './notification-preview.tsx'

export const NotificationsStep = ({ onBack, onContinue }: Pick<SetupStepProps, 'hold' | 'onBack' | 'onContinue'>) => (
  <SetupPage
    align="center"
    footer={<SetupFooter onBack={onBack} onContinue={onContinue} />}
    hero={<NotificationPreview />}
    title="Notifications"
  />
)
