type Options = { className?: string; text?: string; role?: string }

/** One element with what is in it. */
export function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  { className = '', text = '', role }: Options = {},
  ...children: Node[]
): HTMLElementTagNameMap[Name] {
  const made = document.createElement(name)
  made.className = className
  made.textContent = text
  if (role) made.setAttribute('role', role)
  made.append(...children)
  return made
}

export function button(text: string, className: string, press: () => void): HTMLButtonElement {
  const made = element('button', { className, text })
  made.type = 'button'
  made.addEventListener('click', press)
  return made
}

/** Puts this in place of whatever the page shows. */
export function show(...content: Node[]) {
  document.getElementById('page')!.replaceChildren(...content)
}
