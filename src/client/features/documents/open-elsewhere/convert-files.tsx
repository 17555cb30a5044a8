import { Replace } from 'lucide-react'
import { useContext } from 'react'
import { Button } from '../../../kit/ui/button.tsx'
import type { MenuComponents } from '../../../kit/ui/menu-components.ts'
import { WindowContext } from '../../../common/tabs/context.ts'

const CONVERT_LABEL = 'Convert…'
const convertWords = (count: number): string => (count === 1 ? 'Convert this file to ' : `Convert these ${count} files to `)

/** Returns a function that starts a message asking for files in another format. Undefined if no draft can be started. */
function useConvertFiles(): ((hostPaths: readonly string[]) => void) | undefined {
  const askAbout = useContext(WindowContext)?.askAbout
  if (!askAbout) return undefined
  return (hostPaths) =>
    askAbout(
      hostPaths.map((path) => ({ kind: 'file', path })),
      convertWords(hostPaths.length),
    )
}

export function ConvertMenuItem({ hostPaths, menuComponents: { Item } }: { hostPaths: readonly string[]; menuComponents: MenuComponents }) {
  const convert = useConvertFiles()
  if (!convert || !hostPaths.length) return null
  return (
    <Item onClick={() => convert(hostPaths)}>
      <Replace size={16} />
      {CONVERT_LABEL}
    </Item>
  )
}

/** Offers to convert a file that the app can't show. */
export function ConvertButton({ hostPath }: { hostPath: string }) {
  const convert = useConvertFiles()
  if (!convert) return null
  return (
    <Button onClick={() => convert([hostPath])} size="sm" type="button" variant="outline">
      <Replace size={16} />
      {CONVERT_LABEL}
    </Button>
  )
}
