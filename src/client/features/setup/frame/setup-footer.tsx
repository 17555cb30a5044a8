import { ArrowLeft } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { Button } from '../../../kit/ui/button.tsx'

export type SetupFooterProps = {
  onBack?: () => void
  back?: boolean
  /** Replaces the Continue button, if the page has its own. */
  end?: ReactNode
  onContinue?: () => void
  label?: string
  /** How the Continue button looks: as the main action, as a way to skip, disabled, or hidden. */
  next?: 'primary' | 'quiet' | 'off' | 'none'
  pending?: boolean
  skip?: { label: string; onClick: () => void }
}

/** A row as wide as the page's column. It is less high in a low window. */
export const SetupFooterRow = ({ children }: { children: ReactNode }) => (
  <div className="mx-auto flex h-21 w-full max-w-[38rem] items-start justify-between gap-4 px-6 [@container(max-height:32rem)]:h-15 [@container(max-height:32rem)]:items-center">
    {children}
  </div>
)

/** The footer of every page, with Back on the left and Continue on the right. */
export const SetupFooter = ({
  back = true,
  end,
  label = 'Continue',
  next = 'primary',
  onBack,
  onContinue,
  pending = false,
  skip,
}: SetupFooterProps) => (
  <SetupFooterRow>
    <div className="min-w-24">
      {back && onBack && (
        <Button className="-ml-3 pr-3 pl-2.5" onClick={onBack} type="button" variant="ghost">
          <ArrowLeft size={16} />
          Back
        </Button>
      )}
    </div>
    <div className="flex items-center gap-2">
      {skip && (
        <Button className={cn(next === 'none' && '-mr-3.5')} onClick={skip.onClick} type="button" variant="ghost">
          {skip.label}
        </Button>
      )}
      {end}
      {next !== 'none' && (
        <Button
          data-way-on
          disabled={next === 'off' || pending}
          onClick={onContinue}
          type="button"
          variant={next === 'quiet' ? 'default' : 'brand'}
        >
          {label}
        </Button>
      )}
    </div>
  </SetupFooterRow>
)
