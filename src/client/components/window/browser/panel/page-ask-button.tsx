import { useContext } from 'react'
import { AskButton } from '../../../document-viewers/registry/file-ask-button.tsx'
import { WindowContext } from '../../context.ts'
import type { PageTab } from '../../tab-model/window-tab.ts'

/** Begins a draft about the page in view. None where no draft can be opened. */
export function PageAskButton({ tab, title }: { tab: PageTab; title: string }) {
  const askAboutView = useContext(WindowContext)?.askAboutView
  return askAboutView && <AskButton onAsk={() => askAboutView(tab)} title={`Ask about “${title}”`} />
}
