#include "agents/roles/roles.h"
namespace pelora::agents {
RoleAnswer Roles::ask(const Context&, const RoleTask&, const RoleQuestion&) { return {fail("x"), {}}; }
}
