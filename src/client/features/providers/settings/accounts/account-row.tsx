import type { ReactNode } from 'react'
import type { SignInAccountType } from '../../../../common/providers/connect-providers.ts'
import { AIProviderIcon } from '../../../../common/providers/ai-provider-icon.tsx'
import { settingAnchor } from '../../../../common/settings/setting-anchor.ts'

type AccountRowProps = {
  /** Buttons and menus at the end of the row. */
  actions: ReactNode
  /** The kind of account, by which links find the row. */
  anchor?: string
  /** The id of the account's connection, by which links find the row too. */
  connection?: string
  /** Shown below the row's line, in full width. */
  children?: ReactNode
  /** The account's status. */
  line: ReactNode
  name: string
  type: SignInAccountType
}

/** An account that the person signs in to, without a key. */
export const AccountRow = ({ actions, anchor, children, connection, line, name, type }: AccountRowProps) => (
  <li {...(anchor !== undefined && settingAnchor(anchor))}>
    <div className="grid gap-3 px-3.5 py-2.5" {...(connection !== undefined && settingAnchor(`provider:${connection}`))}>
      {/* In a narrow window, the buttons move below the text. */}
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
