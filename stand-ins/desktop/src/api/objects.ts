// Builds the objects that an app gets from "electron". Their members are held to the real typings,
// and a member that the stand-in lacks throws by name instead of being undefined.
import { EventEmitter } from "node:events";

export type Emitting<Api> = Api & Pick<EventEmitter, "emit" | "listenerCount">;

/** Names that Node and libraries probe on any object. */
const PROBED = new Set(["then", "toJSON", "href", "domain", "inspect", "__esModule", "default"]);
/** What a destroyed object still allows. */
const SURVIVING = new Set(["isDestroyed", "id"]);
const KIND = Symbol("kind");

export const lacking = (what: string) =>
  new Error(`The desktop stand-in lacks ${what}. Add it in stand-ins/desktop.`);

function strictPrototype(name: string, base: object): object {
  return new Proxy(base, {
    get(target, key, receiver) {
      if (key === KIND) return name;
      if (typeof key === "symbol" || key in target || PROBED.has(key)) {
        return Reflect.get(target, key, receiver);
      }
      throw lacking(`${name}.${key}`);
    },
  });
}

export function apiObject<Api extends object>(name: string, members: Partial<Api>): Api {
  return Object.setPrototypeOf(members, strictPrototype(name, Object.prototype));
}

export function apiEmitter<Api extends object>(name: string, members: Partial<Api> = {}) {
  const emitter = new EventEmitter().setMaxListeners(0);
  Object.setPrototypeOf(emitter, strictPrototype(name, EventEmitter.prototype));
  addMembers<Api>(emitter as Api, members);
  return emitter as unknown as Emitting<Api>;
}

/** Adds members, getters and setters included. They throw once `isDestroyed` returns true. */
export function addMembers<Api extends object>(
  target: Api,
  members: Partial<NoInfer<Api>>,
  isDestroyed?: () => boolean,
): void {
  for (const [key, member] of Object.entries(Object.getOwnPropertyDescriptors(members))) {
    const descriptor: PropertyDescriptor = { ...member };
    for (const part of ["value", "get", "set"] as const) {
      const original = descriptor[part];
      if (!isDestroyed || SURVIVING.has(key) || typeof original !== "function") continue;
      descriptor[part] = (...args: unknown[]) => {
        if (isDestroyed()) throw new TypeError("Object has been destroyed");
        return original(...args);
      };
    }
    Object.defineProperty(target, key, descriptor);
  }
}

type AnyClass = abstract new (...args: never[]) => object;

/** For a class of which an app uses only the static members. */
export function apiStatics<Class extends AnyClass>(name: string, statics: Partial<Class>): Class {
  const refuse = () => {
    throw lacking(`new ${name}()`);
  };
  return apiClass(name, refuse, statics);
}

/** Turns a factory of `apiEmitter(name)` objects into a class that works with `new` and `instanceof`. */
export function apiClass<Class extends AnyClass>(
  name: string,
  create: (...args: ConstructorParameters<Class>) => InstanceType<Class>,
  statics: Partial<Class> = {},
): Class {
  function construct(...args: ConstructorParameters<Class>) {
    return create(...args);
  }
  Object.defineProperties(construct, {
    name: { value: name },
    [Symbol.hasInstance]: { value: (value?: { [KIND]?: string }) => value?.[KIND] === name },
  });
  Object.assign(construct, statics);
  return Object.setPrototypeOf(construct, strictPrototype(name, Function.prototype));
}
