export { recordShown, showError, toast, type ToastOptions } from './toast.tsx'
export { provideToastServices, toastServices } from './toast-services.ts'
export { Toaster } from './toaster.ts'
