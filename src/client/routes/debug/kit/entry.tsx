// Shows the kit by itself, without the app: `vite`, then /routes/debug/kit/index.html?zoom=1.5&theme=dark
import '@tesselwick/desktop/page/trusted-types.ts'
import '../../../lib/without-generated-code.ts'
import '../../../style.css'
import { createRoot } from 'react-dom/client'
import { KitPage } from './kit-page.tsx'

const wanted = new URLSearchParams(location.search)
const theme = wanted.get('theme')
// Also darkens what is drawn outside a themed half, such as the toasts.
if (theme === 'dark') document.documentElement.classList.add('dark')
const root = document.getElementById('root')
if (root) {
  // Without `zoom` the page starts at 1. A theme other than the two known ones shows both.
  createRoot(root).render(
    <KitPage startZoom={Number(wanted.get('zoom') ?? 1)} themes={theme === 'light' || theme === 'dark' ? [theme] : ['light', 'dark']} />,
  )
}
