// The requests and responses that handlers work with. The listener's requests and the responses of
// answers.ts are lighter than the platform's and have only these members. A platform `Request` or
// `Response` fits as well, so a test may pass one in and a handler may return one.

export type HttpRequest = Pick<
  Request,
  "method" | "url" | "headers" | "signal" | "body" | "arrayBuffer" | "formData" | "json" | "text"
>;

export type HttpResponse = Pick<
  Response,
  "status" | "ok" | "headers" | "body" | "arrayBuffer" | "clone" | "json" | "text"
>;
