import { isRouteErrorResponse, Link, useRouteError } from 'react-router'

export function NotFoundPage() {
  return <MessagePage title="404" heading="Page not found" text="This route doesn't exist." />
}

export function RouteErrorPage() {
  const error = useRouteError()
  const isResponse = isRouteErrorResponse(error)
  if (isResponse && error.status === 404) return <NotFoundPage />
  const text = isResponse ? `${error.status} ${error.statusText}` : 'Unexpected error'
  return <MessagePage title="Error" heading="Something went wrong" text={text} />
}

function MessagePage({ title, heading, text }: { title: string; heading: string; text: string }) {
  return (
    <main className="grid h-screen place-content-center gap-1 bg-background text-center">
      <p className="text-2xl font-semibold">{title}</p>
      <h1 className="text-base font-semibold">{heading}</h1>
      <p className="text-muted-foreground">{text}</p>
      <Link to="/" className="mt-3 font-medium underline underline-offset-4">
        Go home
      </Link>
    </main>
  )
}
