import type { ReactNode } from 'react'
import type { SignInAccountType } from '../../../lib/provider-connect/connect-providers.ts'
import { AIProviderIcon } from '../../provider-marks/ai-provider-icon.tsx'
import { settingAnchor } from '../../settings/setting-anchor.ts'

type AccountRowProps = {
  /** What can be done with the account, at the row's end. */
  actions: ReactNode
  /** What links find the row by that name the kind of account. */
  anchor?: string
  /** The account's connection, by which others find it. */
  connection?: string
  /** Under the row's line, over its whole width. */
  children?: ReactNode
  /** How the account stands. */
  line: ReactNode
  name: string
  type: SignInAccountType
}

/** An account that the person signs in to, without a key. */
export const AccountRow = ({ actions, anchor, children, connection, line, name, type }: AccountRowProps) => (
  <li {...(anchor !== undefined && settingAnchor(anchor))}>
    <div className="grid gap-3 px-3.5 py-2.5" {...(connection !== undefined && settingAnchor(`provider:${connection}`))}>
      {/* Where the window is narrow, what can be done goes below the words. */}
      <div className="flex min-h-9 flex-wrap items-center gap-x-3 gap-y-2">
        <div className="flex min-w-0 flex-1 basis-44 items-center gap-3">
          <AIProviderIcon className="size-5 shrink-0" colored type={type} />
          <div className="min-w-0 flex-1">
            <p className="font-medium">{name}</p>
            <div className="text-xs text-muted-foreground" role="status">
              {line}
            </div>
          </div>
        </div>
        <div className="flex shrink-0 items-center gap-1 empty:hidden">{actions}</div>
      </div>
      {children}
    </div>
  </li>
)
