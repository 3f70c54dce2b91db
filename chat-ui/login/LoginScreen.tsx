/*
 * Draws the login page and gathers what is typed, while the signing in itself is left to the
 * callbacks handed in. `LoginScreen` holds the environment, the mode and the field texts, so they
 * outlast a switch between the forms; `busy`, `error` and `codeSent` come from the caller. The
 * mode picks the password form or the SMS form, and each works out whether it is ready. A submit
 * goes through `Form`, which drops it when not ready, and back up to `LoginScreen`, which adds the
 * environment and calls the caller.
 */
import { useState, type FormEvent, type ReactNode } from 'react'
import { environments, type Environment } from '../../chat-core/api/environments.ts'
import { normalizePhone } from '../../chat-core/api/phone.ts'
import { classes } from '../kit/classes.ts'
import { ErrorLine, Pressable, ScrollArea, Spinner, TextButton, TextField } from '../kit/index.ts'
import styles from './LoginScreen.module.css'

export type SignIn = {
  busy: boolean
  /**
   * Shown in one place at a time: under the browser login while the mode is 'none', otherwise
   * inside the open form.
   */
  error: string | null
  /**
   * The e-mail arrives trimmed and in lower case, the password exactly as typed.
   */
  onPassword: (environment: Environment, email: string, password: string) => void
  /** Signs in through the browser; left out where there is none to hand back from. */
  onSingleSignOn?: (environment: Environment) => void
  /**
   * Left out, there is no choice of mode, and the password form is the only one.
   */
  sms?: {
    /**
     * The caller's to change. It turns the SMS form from asking for a code to signing in with one,
     * and locks the phone number.
     */
    codeSent: boolean
    /**
     * The number has been through `normalizePhone` and is not empty.
     */
    onRequestCode: (environment: Environment, phone: string) => void
    /**
     * Gets the same normalized number as the request did, and a code of six characters without
     * blanks.
     */
    onSignIn: (environment: Environment, phone: string, code: string) => void
    /**
     * The caller has to set `codeSent` back to false here, or the form stays at the code.
     */
    onReset: () => void
  }
}

/**
 * `onCancel` without `account` words the page for adding an account; with `account` the renewal
 * texts win, and the cancel button still shows.
 */
export type LoginScreenProps = SignIn & {
  brand?: ReactNode
  /** Given while one more account is being added. */
  onCancel?: () => void
  /** Whose login has to be renewed. */
  account?: { baseUrl: string; me: string }
}

/**
 * 'none' shows no form, only the browser login and a link to the other ways.
 */
type Mode = 'none' | 'password' | 'phone'

/**
 * `account` fills the environment, mode and e-mail on the first render only. To start over for
 * another account, the screen has to be mounted anew, for instance with another `key`.
 */
export function LoginScreen({ account, brand, onCancel, ...signIn }: LoginScreenProps) {
  const { busy, error, onPassword, onSingleSignOn, sms } = signIn
  // Falls back to the first environment when there is no account or its address matches none, so
  // the list must not be empty.
  const [environment, setEnvironment] = useState(
    environments.find(({ baseUrl }) => baseUrl === account?.baseUrl) ?? environments[0]!)
  // A renewal goes straight to the password form even where the browser login is offered, since
  // the e-mail is already known.
  const [mode, setMode] = useState<Mode>(onSingleSignOn && !account ? 'none' : 'password')
  const [email, setEmail] = useState(account?.me ?? '')
  const [password, setPassword] = useState('')
  const [phone, setPhone] = useState('')
  const [code, setCode] = useState('')

  // Without the browser login there is nothing to go back to: 'none' would leave a page with no
  // way to sign in. What was typed is kept.
  const back = onSingleSignOn && <LinkButton label="Tilbake" disabled={busy} onPress={() => setMode('none')} />
  return (
    <ScrollArea className={styles.screen}>
      <div className={styles.column}>
        <header className={styles.header}>
          {brand ?? <span className={styles.brand}>ZELTO</span>}
          <Choice
            label="Miljø"
            options={environments.map(({ key, label }) => ({ key, label }))}
            chosen={environment.key}
            disabled={busy}
            onChoose={key => setEnvironment(environments.find(row => row.key === key)!)}
          />
        </header>
        <main className={styles.main}>
          <h1 className={styles.headline}>{onCancel && !account ? 'Legg til konto.' : 'Logg inn.'}</h1>
          <p className={styles.lead}>
            {account
              ? `Logg inn igjen som ${account.me} for å åpne kontoen.`
              : onCancel
                ? 'Velg miljø og logg inn — kontoen legges til ved siden av den du har.'
                : 'Logg inn med jobbkontoen din.'}
          </p>
          {onSingleSignOn && (
            <>
              <PrimaryButton
                label="Fortsett med Zelto"
                ready
                disabled={busy}
                busy={busy && mode === 'none'}
                onPress={() => onSingleSignOn(environment)}
              />
              <p className={styles.note}>
                Åpner innloggingen i nettleseren — Google, Microsoft eller kundens egen pålogging.
              </p>
              {mode === 'none' && (
                <>
                  <ErrorLine text={error} />
                  <LinkButton label="Flere innloggingsmåter" disabled={busy} onPress={() => setMode('password')} />
                </>
              )}
            </>
          )}
          {sms && mode !== 'none' && (
            <Choice
              label="Innloggingsmåte"
              wide
              options={[
                { key: 'password', label: 'Passord' },
                { key: 'phone', label: 'SMS-kode' },
              ]}
              chosen={mode}
              disabled={busy}
              onChoose={setMode}
            />
          )}
          {mode === 'password' && (
            <PasswordForm
              {...{ busy, error, email, password }}
              onEmail={setEmail}
              onPassword={setPassword}
              onSubmit={() => onPassword(environment, email.trim().toLowerCase(), password)}
            />
          )}
          {mode === 'phone' && sms && (
            <SmsForm
              {...{ busy, error, phone, code }}
              codeSent={sms.codeSent}
              onPhone={setPhone}
              onCode={setCode}
              onRequestCode={number => sms.onRequestCode(environment, number)}
              onSignIn={number => sms.onSignIn(environment, number, code)}
              onReset={() => {
                // A code belongs to the number it was sent to. The phone text stays, so that a
                // mistyped digit can be put right.
                setCode('')
                sms.onReset()
              }}
            />
          )}
          {mode !== 'none' && back}
          <p className={styles.address}>{environment.baseUrl}</p>
          {onCancel && <LinkButton label="Avbryt" disabled={busy} onPress={onCancel} />}
        </main>
      </div>
      <footer className={styles.banner}>
        <span className={styles.bannerLabel}>ÉN APP. HELE ARBEIDSDAGEN.</span>
        <span className={styles.bannerLine}>Samtalene samlet.</span>
        <span className={styles.bannerLine}>Arbeidet forenklet.</span>
      </footer>
    </ScrollArea>
  )
}

/**
 * On mount the focus goes to the first field that lacks something: the e-mail when it is empty,
 * otherwise the password, as when a login is renewed.
 */
function PasswordForm(props: {
  busy: boolean
  error: string | null
  email: string
  password: string
  onEmail: (text: string) => void
  onPassword: (text: string) => void
  onSubmit: () => void
}) {
  // Leaves `busy` out on purpose of the button's look: it stays filled while it shows the spinner,
  // and is disabled separately.
  const ready = props.email !== '' && props.password !== ''
  return (
    <Form ready={ready && !props.busy} onSubmit={props.onSubmit}>
      <TextField
        type="email"
        aria-label="E-post"
        placeholder="E-post"
        autoComplete="username"
        autoCapitalize="none"
        spellCheck={false}
        autoFocus={props.email === ''}
        disabled={props.busy}
        value={props.email}
        onChange={props.onEmail}
      />
      <TextField
        type="password"
        aria-label="Passord"
        placeholder="Passord"
        autoComplete="current-password"
        autoFocus={props.email !== ''}
        disabled={props.busy}
        value={props.password}
        onChange={props.onPassword}
      />
      <ErrorLine text={props.error} />
      <PrimaryButton label="Logg inn" submit ready={ready} disabled={props.busy || !ready} busy={props.busy} />
    </Form>
  )
}

/**
 * One form for two steps. The phone field stays in place between them, and the code field mounts
 * with the focus once `codeSent` turns true.
 */
function SmsForm(props: {
  busy: boolean
  error: string | null
  phone: string
  code: string
  codeSent: boolean
  onPhone: (text: string) => void
  onCode: (text: string) => void
  onRequestCode: (phone: string) => void
  onSignIn: (phone: string) => void
  onReset: () => void
}) {
  const { busy, codeSent } = props
  // Worked out anew on each render and never written back, so the field keeps the text as it was
  // typed. An empty result means there is no number to use yet.
  const number = normalizePhone(props.phone)
  // The first step needs only a number. In the second, "90463" is too short and "904630" will do;
  // the field cuts at six, so more never gets here.
  const ready = number !== '' && (!codeSent || props.code.trim().length >= 6)
  return (
    <Form ready={ready && !busy} onSubmit={() => (codeSent ? props.onSignIn(number) : props.onRequestCode(number))}>
      <TextField
        type="tel"
        aria-label="Telefonnummer"
        placeholder="Telefonnummer"
        autoComplete="tel"
        autoFocus
        readOnly={codeSent}
        disabled={busy}
        value={props.phone}
        onChange={props.onPhone}
      />
      {codeSent && (
        <>
          <p className={styles.note}>Er nummeret registrert, har vi sendt en kode til {number}.</p>
          <TextField
            aria-label="Engangskode"
            placeholder="Engangskode"
            inputMode="numeric"
            autoComplete="one-time-code"
            autoFocus
            disabled={busy}
            value={props.code}
            // A message may show it as "904 630".
            onChange={text => props.onCode(text.replace(/\s+/g, '').slice(0, 6))}
          />
        </>
      )}
      <ErrorLine text={props.error} />
      <PrimaryButton
        label={codeSent ? 'Logg inn' : 'Send kode'}
        submit
        ready={ready}
        disabled={busy || !ready}
        busy={busy}
      />
      {codeSent && <LinkButton label="Bruk et annet nummer" disabled={busy} onPress={props.onReset} />}
    </Form>
  )
}

/**
 * `ready` must already take `busy` into account, as both forms see to, or a second submit could go
 * out during the first.
 */
function Form({ ready, onSubmit, children }: { ready: boolean; onSubmit: () => void; children: ReactNode }) {
  const submit = (event: FormEvent) => {
    // Comes before the check: a submit that isn't ready must not make the browser send the form
    // and load the page anew either.
    event.preventDefault()
    if (ready) onSubmit()
  }
  // Our own texts tell what is wrong, not the engine's.
  return (
    <form className={styles.form} noValidate onSubmit={submit}>
      {children}
    </form>
  )
}

/** `ready` fills the button; one that can't be pressed yet stays muted. */
function PrimaryButton({ label, ready, busy, disabled, submit, onPress }: {
  label: string
  ready: boolean
  /**
   * The spinner takes the place of the words, so the name for screen readers comes from
   * `aria-label`.
   */
  busy?: boolean
  disabled?: boolean
  /**
   * Makes it the form's own button: a press, or Enter in a field, then ends in the `onSubmit` of
   * `Form`.
   */
  submit?: boolean
  /**
   * Left out together with `submit`, where the form does the work.
   */
  onPress?: () => void
}) {
  return (
    <Pressable
      type={submit ? 'submit' : 'button'}
      className={classes(styles.primary, ready && styles.ready)}
      aria-label={label}
      aria-busy={busy || undefined}
      disabled={disabled}
      onPress={onPress}
    >
      {busy ? <Spinner size={18} /> : label}
    </Pressable>
  )
}

function LinkButton({ label, disabled, onPress }: { label: string; disabled?: boolean; onPress: () => void }) {
  return (
    <TextButton className={styles.link} disabled={disabled} onPress={onPress}>
      {label}
    </TextButton>
  )
}

/**
 * `Key` is inferred from the options, so `onChoose` hands back one of their keys and not just any
 * string; that is what lets `setMode` be passed directly.
 */
function Choice<Key extends string>({ label, options, chosen, disabled, wide, onChoose }: {
  label: string
  options: readonly { key: Key; label: string }[]
  /**
   * Only compared with the keys. A value that matches none leaves every option unpressed.
   */
  chosen: string
  disabled?: boolean
  wide?: boolean
  /**
   * Called also for the option already chosen, so it should do no harm when repeated. Setting the
   * same state again is fine.
   */
  onChoose: (key: Key) => void
}) {
  return (
    <div role="group" aria-label={label} className={classes(styles.choice, wide && styles.wide)}>
      {options.map(option => (
        <Pressable
          key={option.key}
          className={classes(styles.option, option.key === chosen && styles.chosen)}
          aria-pressed={option.key === chosen}
          disabled={disabled}
          onPress={() => onChoose(option.key)}
        >
          {option.label}
        </Pressable>
      ))}
    </div>
  )
}
