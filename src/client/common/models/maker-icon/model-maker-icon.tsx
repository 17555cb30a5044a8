import { cn } from '../../../kit/tools/cn.ts'
import { AIProviderIcon } from '../../providers/ai-provider-icon.tsx'
import { VendorMark } from '../../../kit/ui/vendor-mark.tsx'
import { MAKERS } from './makers.ts'

/** The logo of a model's maker, in colour. In a list with several makers, the colours are recognized before the names are read. */
export function ModelMakerIcon({ author, className }: { author: string; className?: string }) {
  const svg = Object.hasOwn(MAKERS, author) ? MAKERS[author] : undefined
  if (!svg) return <AIProviderIcon className={cn('size-4 shrink-0 text-muted-foreground', className)} type="openai-compatible" />
  return <VendorMark className={cn('text-foreground', className)} svg={svg} />
}
