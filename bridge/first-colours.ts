// The first frame already has the system's colours; the page changes them once it knows the person's theme.
document.documentElement.classList.add(matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light')
