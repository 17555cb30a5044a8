/*
 * Shows the closing page of setup, greeting the person by first name when the live user has one.
 * The name comes through firstNameOf, so a missing or blank name gives the plain title, and the
 * button hands control back through onFinish.
 */
import { useLiveUser } from '../../../hooks/use-live-user.ts'
import { BrandMark } from '../../brand-mark.tsx'
import { Button } from '../../ui/button.tsx'
import { SetupFooter } from '../frame/setup-footer.tsx'
import { SetupPage } from '../setup-page.tsx'

/** The account's name up to its first blank; nothing of a name that is all blanks. */
export const firstNameOf = (name: string | undefined): string | undefined => name?.trim().split(/\s+/)[0] || undefined

export function AllSetPage({ onFinish }: { onFinish: () => void }) {
  // While the user is still loading, data is undefined and the plain title shows. “  Ada Lovelace
  // ” gives “Ada”.
  const firstName = firstNameOf(useLiveUser().data?.name)
  return (
    <SetupPage
      align="center"
      className="setup-rises-after"
      footer={<SetupFooter next="none" />}
      hero={
        <div className="setup-rises">
          <BrandMark size={88} />
        </div>
      }
      subtitle="Welcome to Tesselwick"
      title={firstName ? `You’re all set, ${firstName}!` : 'You’re all set!'}
    >
      <Button className="self-center px-4.5" data-way-on onClick={onFinish} type="button" variant="brand">
        Open Tesselwick
      </Button>
    </SetupPage>
  )
}
